/*
 * Groups permission names into lists by how far they reach. For a server administrator,
 * permissionsOf adds the marketplace, company and server lists to whatever the roles grant; the
 * general rights are not among them, so an administrator may start calls, for example, only where
 * a role says so. The manager's list joins the general, marketplace and company lists and leaves
 * out the server's. The plain members' list is written out by itself, so a right added to the
 * general list reaches the manager's list but not theirs.
 */
import type { PermissionName } from '../../client/base/protocol/permissions';

/** What somebody may be allowed to do as a member. */
const GENERAL_RIGHTS: PermissionName[] = [
  'create_public_channels',
  'create_channels',
  'create_conversations',
  'create_users_by_link',
  'create_personal_events',
  'create_channel_events',
  'create_company_events',
  'create_polls',
  'invite_channels_to_polls',
  'invite_contacts_to_polls',
  'create_broadcast_messages',
  'list_users',
  'invite_contact_group_to_channel',
  'create_voip_calls',
  'create_webhooks',
  'channel_export',
];

/**
 * Kept apart from COMPANY_RIGHTS, although managers and server administrators get both. A role
 * stores its own permissions, so a name added here changes what permissionsOf gives server
 * administrators, but does not by itself change a role already stored.
 */
export const MARKETPLACE_RIGHTS: PermissionName[] = [
  'admin_marketplace_access',
  'admin_marketplace_manage_official_tools',
];

/** The administration of one organisation. */
export const COMPANY_RIGHTS: PermissionName[] = [
  'admin_list_users',
  'admin_add_users',
  'admin_rename_users',
  'admin_delete_users',
  'admin_manage_invite_links',
  'admin_list_user_devices',
  'admin_delete_user_devices',
  'admin_list_channels',
  'admin_create_company_channels',
  'admin_edit_channels',
  'admin_delete_channels',
  'admin_view_company_settings',
  'admin_edit_company_settings',
  'admin_edit_company_settings_message_ttl',
  'admin_view_email_templates',
  'admin_edit_email_templates',
  'admin_view_company_statistics',
  'admin_view_ldap_settings',
  'admin_edit_ldap_settings',
  'admin_view_company_status',
  'admin_edit_company_status',
  'admin_view_company_roles',
  'admin_edit_company_roles',
  'admin_view_company_groups',
  'admin_edit_company_groups',
  'admin_view_organisation_settings',
  'admin_edit_organisation_settings',
  'admin_edit_company_market',
  'admin_sign_contracts',
  'admin_view_sharelink_details',
];

/** What reaches beyond one organisation, or changes its contract. */
export const SERVER_RIGHTS: PermissionName[] = [
  'admin_access_auditlog',
  'admin_add_organisations',
  'admin_delete_organisations',
  'admin_list_organisations',
  'admin_view_backups',
  'admin_edit_backups',
  'admin_edit_company_features',
  'admin_edit_organisation_quota',
  'admin_edit_organisation_userlimit',
  'admin_manage_federation_servers',
  'admin_view_global_statistics',
  'admin_create_global_roles',
];

/** Everything that an organisation's manager may do. */
export const MANAGER_RIGHTS: PermissionName[] = [...GENERAL_RIGHTS, ...MARKETPLACE_RIGHTS, ...COMPANY_RIGHTS];

/** What the plain members of a new organisation may do. */
export const MEMBER_RIGHTS: PermissionName[] = [
  'create_channels',
  'create_conversations',
  'create_polls',
  'create_personal_events',
  'create_channel_events',
  'create_voip_calls',
  'invite_contacts_to_polls',
  'list_users',
  'channel_export',
];
