import type { RoleJson, StoredCompanyJson } from '../../client/base/protocol/companies';
import type { UserAttributeJson, UserGroupJson, UserStatusJson } from '../../client/base/protocol/people';
import type { PermissionName } from '../../client/base/protocol/permissions';
import { unixNow } from '../kernel/clock';
import type { State } from '../kernel/state';
import type { Store } from '../kernel/store';
import { COMPANY_RIGHTS, MARKETPLACE_RIGHTS, SERVER_RIGHTS } from './rights';

export interface CompanyRecord extends StoredCompanyJson {
  market?: { market: string; market_other: string };
  /** What the settings have as `status`. */
  statuses: UserStatusJson[];
  /** What the organisation notes about its people besides their names. */
  user_attributes: Omit<UserAttributeJson, 'company_id'>[];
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
export interface GroupRecord extends Pick<UserGroupJson, 'id' | 'name' | 'description'> {
  company_id: number;
  /** Its members reach only their own groups and the connected ones. */
  limit_communication?: boolean;
  /** The connected groups. They are kept while the limit is off. */
  communication_group_ids?: number[];
}

export function companyTables(store: Store) {
  const memberships = store.table<MembershipRecord>('memberships');
  const roles = store.table<RoleJson>('roles');
  return {
    companies: store.table<CompanyRecord>('companies'),
    memberships,
    membershipsByUser: memberships.index((membership) => membership.user_id),
    membershipsByCompany: memberships.index((membership) => membership.company_id),
    roles,
    rolesByCompany: roles.index((role) => role.company_id),
    groups: store.table<GroupRecord>('groups'),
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
export const isAllowedBySome = (
  state: State,
  userId: number,
  setting: keyof CompanyRecord['settings'],
): boolean => companiesOf(state, userId).some(({ settings }) => settings[setting]);

/** Kilobytes: the most that one of the user's organisations grants. */
export const quotaOf = (state: State, userId: number): number =>
  Math.max(0, ...companiesOf(state, userId).map(({ quota }) => quota));

/** The roles that an organisation can give: its own, and the global ones of its manager's other organisations. */
export function availableRoles(state: State, companyId: number): Readonly<RoleJson>[] {
  const managerId = state.companies.get(companyId)?.manager_id;
  const isShared = ({ global, company_id }: Readonly<RoleJson>) =>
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

export const hasPermission = (
  state: State,
  userId: number,
  companyId: number,
  permission: PermissionName,
): boolean => permissionsOf(state, userId, companyId).has(permission);

/** Whether two users share an organisation: only then do they see each other. */
export function areColleagues(state: State, userId: number, otherId: number): boolean {
  if (userId === otherId) return true;
  const companies = new Set(currentMemberships(state, userId).map(({ company_id }) => company_id));
  return currentMemberships(state, otherId).some(({ company_id }) => companies.has(company_id));
}
