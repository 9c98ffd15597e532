import { unixNow } from '../kernel/clock';
import type { WrongGuesses } from '../kernel/guesses';
import type { Store } from '../kernel/store';
import type { State } from '../kernel/state';
import { COMPANY_RIGHTS, MARKETPLACE_RIGHTS, SERVER_RIGHTS } from './rights';

// Records bear the names that the client reads, so that most of them travel as they are stored.
// Times are unix seconds.

export interface UserRecord {
  id: number;
  /** Lower case; people sign in with it. */
  email: string;
  /** bcrypt; empty until one is chosen. The user's own client compares it, so that nobody takes the account's password for their keys. */
  password: string;
  first_name: string | null;
  last_name: string | null;
  /** Address of the picture, or empty. */
  image: string;
  language: string;
  /** Names the user on the push connection. */
  socket_id: string;
  mx_user_id: string;
  registered_at: number;
  /** When the account was activated; null until then. */
  active: number | null;
  email_validated: number | null;
  /** The address that the user wants instead, until they have proved that it is theirs. */
  new_email?: string | null;
  deactivated: number | null;
  deleted: number | null;
  last_login: number | null;
  server_admin: boolean;
  allows_voip_calls: boolean;
  settings: UserSettingsRecord;
  /** What the user says they are doing: one of their organisation's suggestions or their own words. */
  status: StatusRecord | null;
  /** The secret is sealed (see `ServerKeys.seal`), the recovery codes are hashed. */
  totp: {
    sealed_secret: string;
    verified: boolean;
    recovery: string[];
    /** The time step of the code that was used last: none counts twice. */
    last_step?: number;
  } | null;
  /** When the second factor was set up or removed. The logout of a session from before ends all such sessions. */
  totp_changed?: number | null;
}

export interface UserSettingsRecord {
  newsletter: boolean;
  notifications: boolean;
  device_notifications: boolean;
  online_status: boolean;
  read_status: boolean;
  enter_is_newline: boolean;
  user_sorting: 'firstlast' | 'lastfirst';
  user_display: 'firstlast' | 'lastfirst';
  /** Organisation id, then context, then ids of user groups. */
  search_filter: Record<string, Record<string, number[]>>;
}

/** One signed-in client of a user. */
export interface DeviceRecord {
  id: number;
  user_id: number;
  device_id: string;
  /** SHA-256 of the client key: the data folder alone lets nobody in. */
  client_key_hash: string;
  mx_device_id: string;
  app_name: string;
  ip_address: string;
  last_login: number;
  last_request: number;
  encryption: boolean;
  callable: boolean;
  key_transfer_support: boolean;
  /** Signed in, but not used yet. */
  is_new?: boolean;
}

export interface CompanyRecord {
  id: number;
  name: string;
  logo_url: string;
  domain: string;
  domains: string[];
  created: number;
  deleted: number | null;
  /** Storage of each member, in kilobytes. */
  quota: number;
  max_users: number | null;
  online_payment: boolean;
  freemium: boolean;
  provider: string;
  manager_id: number;
  features: string[];
  market?: { market: string; market_other: string };
  marketplace_modules: string[];
  maps: Record<string, unknown>[];
  /** Everything that "/company/settings" answers besides the statuses. */
  settings: Record<string, unknown>;
  statuses: StatusRecord[];
  /** What the organisation notes about its people besides their names. */
  user_attributes: { id: number; name: string; is_visible: boolean }[];
}

export interface StatusRecord {
  id: number;
  name: string;
  notifications: '0' | '1';
}

export interface RoleRecord {
  id: number;
  company_id: number;
  name: string;
  /** Names such as "create_channels". */
  permissions: string[];
  editable: boolean;
  global: boolean;
  time: number;
}

/** A user's place in an organisation. */
export interface MembershipRecord {
  id: number;
  company_id: number;
  user_id: number;
  role_ids: number[];
  time_joined: number;
  membership_expiry: number | null;
  /** When the member was last told of the end, and of which. */
  expiry_notice?: { expiry: number; time: number };
  /** Since when an administrator has suspended it. */
  deactivated?: number | null;
  /** The organisation's own id for this person. */
  tag?: string;
  read_only: boolean;
  manager: boolean;
  group_ids: number[];
  /** Values of the organisation's user attributes, by attribute id. */
  attributes: Record<string, string>;
}

/** A contact group of an organisation; its members are the memberships that name it. */
export interface GroupRecord {
  id: number;
  company_id: number;
  name: string;
  description: string;
  /** Its members reach only their own groups and the connected ones. */
  limit_communication?: boolean;
  /** The connected groups. They are kept while the limit is off. */
  communication_group_ids?: number[];
}

/** An address with which people register into an organisation. */
export interface RegisterLinkRecord {
  id: number;
  company_id: number;
  /** Who made it. */
  user_id: number;
  role_id: number;
  /** Ten characters that nobody can guess. */
  key: string;
  time: number;
  expiry: number;
  company_membership_expiry: number | null;
  /** How many people may use it (null: any number), and how many did. */
  count: number | null;
  usage: number;
  last_usage: number | null;
  registered_user_ids: number[];
}

/** A mailed link that proves to whom an address belongs. */
export interface AddressProofRecord {
  /** SHA-256 of the link's secret. */
  id: string;
  user_id: number;
  email: string;
  expiry: number;
}

/** A mailed link with which whoever had an address takes the account back from somebody who replaced it. */
export interface WayBackRecord {
  id: number;
  secret_hash: string;
  user_id: number;
  email: string;
  expiry: number;
}

export function peopleTables(store: Store) {
  const users = store.table<UserRecord>('users');
  const devices = store.table<DeviceRecord>('devices');
  const memberships = store.table<MembershipRecord>('memberships');
  const roles = store.table<RoleRecord>('roles');
  return {
    users,
    usersByEmail: users.index((user) => (user.deleted ? null : user.email || null)),
    usersByMxId: users.index((user) => user.mx_user_id),
    devices,
    devicesById: devices.index((device) => device.device_id),
    devicesByUser: devices.index((device) => device.user_id),
    companies: store.table<CompanyRecord>('companies'),
    memberships,
    membershipsByUser: memberships.index((membership) => membership.user_id),
    membershipsByCompany: memberships.index((membership) => membership.company_id),
    roles,
    rolesByCompany: roles.index((role) => role.company_id),
    groups: store.table<GroupRecord>('groups'),
    registerLinks: store.table<RegisterLinkRecord>('register_links'),
    addressProofs: store.table<AddressProofRecord>('address_proofs'),
    waysBack: store.table<WayBackRecord>('ways_back'),
    /** Wrong passwords by user and network, wrong codes by user, until a session is opened. */
    signInFailures: store.table<WrongGuesses<string>>('sign_in_failures'),
  };
}

/** The user's place in an organisation, while it lasts. */
export function membershipOf(
  state: State,
  userId: number,
  companyId: number,
): Readonly<MembershipRecord> | undefined {
  return currentMemberships(state, userId).find((membership) => membership.company_id === companyId);
}

export function currentMemberships(state: State, userId: number): Readonly<MembershipRecord>[] {
  return state.membershipsByUser
    .get(userId)
    .filter((membership) => isCurrent(membership) && !state.companies.get(membership.company_id)?.deleted);
}

/** Neither suspended nor over. */
export const isCurrent = ({ membership_expiry, deactivated }: Readonly<MembershipRecord>): boolean =>
  !deactivated && (membership_expiry === null || membership_expiry > unixNow());

export const companiesOf = (state: State, userId: number): Readonly<CompanyRecord>[] =>
  currentMemberships(state, userId).map(({ company_id }) => state.companies.get(company_id)!);

/** Whether one of the user's organisations has this setting switched on. */
export const isAllowedBySome = (state: State, userId: number, setting: string): boolean =>
  companiesOf(state, userId).some(({ settings }) => settings[setting]);

/** Kilobytes: the most that one of the user's organisations grants. */
export const quotaOf = (state: State, userId: number): number =>
  Math.max(0, ...companiesOf(state, userId).map(({ quota }) => quota));

/** The roles that an organisation can give: its own, and the global ones of its manager's other organisations. */
export function availableRoles(state: State, companyId: number): Readonly<RoleRecord>[] {
  const managerId = state.companies.get(companyId)?.manager_id;
  const isShared = ({ global, company_id }: Readonly<RoleRecord>) =>
    global && company_id !== companyId && state.companies.get(company_id)?.manager_id === managerId;
  return [...state.rolesByCompany.get(companyId), ...state.roles.filter(isShared)];
}

/** What the user may do in an organisation: what any of their roles there allows. The server's administrators administer every one. */
export function permissionsOf(state: State, userId: number, companyId: number): Set<string> {
  const membership = membershipOf(state, userId, companyId);
  const granted = (membership?.role_ids ?? []).flatMap((id) => state.roles.get(id)?.permissions ?? []);
  const administers =
    state.users.get(userId)?.server_admin && state.companies.get(companyId)?.deleted === null;
  return new Set(
    administers ? [...granted, ...MARKETPLACE_RIGHTS, ...COMPANY_RIGHTS, ...SERVER_RIGHTS] : granted,
  );
}

export const hasPermission = (state: State, userId: number, companyId: number, permission: string): boolean =>
  permissionsOf(state, userId, companyId).has(permission);

/** Whether two users share an organisation: only then do they see each other. */
export function areColleagues(state: State, userId: number, otherId: number): boolean {
  if (userId === otherId) return true;
  const companies = new Set(currentMemberships(state, userId).map(({ company_id }) => company_id));
  return currentMemberships(state, otherId).some(({ company_id }) => companies.has(company_id));
}
