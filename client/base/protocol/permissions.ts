/*
 * Keeps permission names in camel case as literal tuples and derives both types from them. A name
 * added to one of the three groups thereby reaches the combined list, `Permission` and
 * `PermissionName` with no further edit.
 */
import type { Underscored } from '../text/string-utils';

/**
 * `as const` keeps each entry a literal; without it the entries would widen to string, and so
 * would `Permission`.
 */
const GENERAL = [
  'createPublicChannels',
  'createChannels',
  'createConversations',
  'createUsersByLink',
  'createPersonalEvents',
  'createChannelEvents',
  'createCompanyEvents',
  'createPolls',
  'inviteChannelsToPolls',
  'inviteContactsToPolls',
  'createBroadcastMessages',
  'listUsers',
  'inviteContactGroupToChannel',
  'createVoipCalls',
  'createWebhooks',
  'channelExport',
] as const;

/**
 * Exported by itself as well as within `PERMISSIONS`, so that an administration name can be told
 * from the rest by membership.
 */
export const ADMINISTRATION = [
  'adminListUsers',
  'adminAddUsers',
  'adminRenameUsers',
  'adminDeleteUsers',
  'adminCreateCompanyChannels',
  'adminManageInviteLinks',
  'adminListUserDevices',
  'adminDeleteUserDevices',
  'adminListChannels',
  'adminEditChannels',
  'adminDeleteChannels',
  'adminViewCompanySettings',
  'adminEditCompanySettings',
  'adminViewEmailTemplates',
  'adminEditEmailTemplates',
  'adminViewCompanyStatistics',
  'adminViewLdapSettings',
  'adminEditLdapSettings',
  'adminViewCompanyStatus',
  'adminEditCompanyStatus',
  'adminViewCompanyRoles',
  'adminEditCompanyRoles',
  'adminViewCompanyGroups',
  'adminEditCompanyGroups',
  'adminMarketplaceAccess',
  'adminMarketplaceManageOfficialTools',
  'adminAccessAuditlog',
  'adminAddOrganisations',
  'adminDeleteOrganisations',
  'adminEditBackups',
  'adminEditCompanyFeatures',
  'adminEditCompanyMarket',
  'adminEditOrganisationQuota',
  'adminListOrganisations',
  'adminManageFederationServers',
  'adminEditOrganisationSettings',
  'adminEditOrganisationUserlimit',
  'adminViewBackups',
  'adminViewGlobalStatistics',
  'adminViewOrganisationSettings',
  'adminSignContracts',
  'adminEditCompanySettingsMessageTtl',
  'adminCreateGlobalRoles',
  'adminViewSharelinkDetails',
] as const;

/**
 * These share one list with the other groups, so code that hands out the whole of `PERMISSIONS`
 * hands out these too.
 */
const RESTRICTIONS = [
  'restrictionLoginMobile',
  'restrictionLoginWeb',
  'restrictionLoginDesktop',
  'restrictionUserlistRequiresInput',
] as const;

/**
 * The order is general, administration, restrictions.
 */
export const PERMISSIONS = [...GENERAL, ...ADMINISTRATION, ...RESTRICTIONS] as const;

/**
 * Indexing the tuple by number gives the union of its entries.
 */
export type Permission = (typeof PERMISSIONS)[number];
/** As it travels: "admin_list_users". */
export type PermissionName = Underscored<Permission>;
