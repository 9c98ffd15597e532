/*
 * Puts new organisations, roles and memberships into the state's tables. Each function completes
 * the caller's values with starting ones, stamps the time and returns the stored record. None of
 * them tells connected clients, so a caller that changes a running organisation has to announce
 * it, which tellCompanyChanged can do. Memberships refer to their organisation, user and roles by
 * id, so those records come first.
 */
import type { CompanySettingsJson, RoleJson } from '../../client/base/protocol/companies';
import { unixNow } from '../kernel/clock';
import type { State } from '../kernel/state';
import type { CompanyRecord, MembershipRecord } from './tables';

/**
 * Leaves out company_id and status because settingsView fills them from the record's id and
 * statuses. The default message lifetime is in seconds: 30 * 24 * 3600 is 2,592,000, or thirty
 * days.
 */
const defaultCompanySettings: Omit<CompanySettingsJson, 'company_id' | 'status'> = {
  autostart: false,
  can_delete_messages: true,
  channelmanager_can_delete_messages: true,
  client_count: 0,
  company_domains_act_as_whitelist_for_emailaddress: false,
  device_gps: 'default_on',
  device_login_management: true,
  device_pin: 'default_off',
  device_pin_delay: 0,
  encryption: true,
  file_export: true,
  file_import: true,
  force_device_notifications: false,
  lockscreen_content: 'default_on',
  manual_account_creation: true,
  may_change_email: true,
  may_change_password: true,
  open_channels: true,
  share_links: true,
  share_unencrypted_files_into_encrypted_chats: true,
  ttl_content: 0,
  ttl_marked_content: 0,
  ttl_server_content: 0,
  self_deletion: true,
  language: 'en',
  membership_expired_notify_1: 3,
  membership_expired_notify_2: 0,
  membership_expired_notify_3: 0,
  waiting_period_days: 14,
  link_preview: true,
  show_message_reaction_details: true,
  password_restrictions: {
    pw_restrictions: true,
    pw_min_length: 8,
    pw_uppercase_lowercase: false,
    pw_numbers: false,
    pw_specialchars: false,
  },
  email_validation: 'optional',
  channel_message_ttl_enabled: true,
  channel_message_ttl_default: 30 * 24 * 3600,
  auth_enforce_totp: false,
};

export function createCompany(
  state: State,
  company: Pick<CompanyRecord, 'name' | 'manager_id'> & Partial<CompanyRecord>,
): Readonly<CompanyRecord> {
  // The caller's fields are spread last and win over the defaults; a given settings object
  // replaces the default one whole. The clone keeps organisations from sharing one nested
  // password_restrictions object.
  return state.companies.add({
    logo_url: '',
    domain: '',
    domains: [],
    created: unixNow(),
    deleted: null,
    quota: 1024000,
    max_users: null,
    online_payment: false,
    freemium: false,
    provider: '',
    // No page of the administration offers it.
    features: ['files-e2e'],
    marketplace_modules: [],
    maps: [],
    settings: structuredClone(defaultCompanySettings),
    statuses: [],
    user_attributes: [],
    ...company,
  });
}

/**
 * With global false, availableRoles offers the role in this organisation only, not in others of
 * the same manager.
 */
export const createRole = (
  state: State,
  companyId: number,
  name: string,
  permissions: string[],
): Readonly<RoleJson> =>
  state.roles.add({
    company_id: companyId,
    name,
    permissions,
    editable: true,
    global: false,
    time: unixNow(),
  });

/** Makes a user a member of an organisation. */
export function join(
  state: State,
  companyId: number,
  userId: number,
  roleIds: number[],
  more: Partial<MembershipRecord> = {},
): Readonly<MembershipRecord> {
  // A null membership_expiry never runs out in isCurrent; more comes last and can set another.
  return state.memberships.add({
    company_id: companyId,
    user_id: userId,
    role_ids: roleIds,
    time_joined: unixNow(),
    membership_expiry: null,
    read_only: false,
    manager: false,
    group_ids: [],
    attributes: {},
    ...more,
  });
}
