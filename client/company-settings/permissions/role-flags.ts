import { type Permission, PERMISSIONS, Permissions } from '@core/models/company/permissions';
import { Role } from '@core/models/company/role';

/** The flags that a role carries. */
export type Flags = ReadonlySet<Permission>;

const LOGIN_BARS: readonly Permission[] = [
  'restrictionLoginMobile',
  'restrictionLoginWeb',
  'restrictionLoginDesktop',
];

export const isRestriction = (flag: string): boolean => flag.startsWith('restriction');
export const isAdminPermission = (flag: Permission): boolean => flag.startsWith('admin');

export const flagsOf = (permissions: Permissions): Flags =>
  new Set(PERMISSIONS.filter((flag) => permissions[flag]));

/** Names that this client has no flag for stay as `former` has them. */
export function permissionsWith(flags: Flags, former: Permissions): Permissions {
  const permissions = new Permissions(former.otherNames);
  for (const flag of flags) permissions[flag] = true;
  return permissions;
}

/** Whether adding this flag would leave the role's holders no way to log in. */
const barsLastLogin = (flags: Flags, flag: Permission): boolean =>
  LOGIN_BARS.includes(flag) && !flags.has(flag) && LOGIN_BARS.every((bar) => bar === flag || flags.has(bar));

/** Administrators change only the rights that they hold, and any restriction short of the last login. */
export const mayToggle = (flags: Flags, flag: Permission, held: Permissions): boolean =>
  isRestriction(flag) ? !barsLastLogin(flags, flag) : held[flag];

export function withFlags(flags: Flags, changed: readonly Permission[], isSet: boolean): Flags {
  const result = new Set(flags);
  for (const flag of changed) {
    if (!isSet) result.delete(flag);
    else if (!barsLastLogin(result, flag)) result.add(flag);
  }
  return result;
}

/** What a role's form edits, with the server's names of its permissions. */
export interface RoleFields {
  name: string;
  global: boolean;
  granted: string[];
  barred: string[];
}

export function fieldsOf({ name, global, permissions }: Role): RoleFields {
  const names = permissions.serverNames();
  return {
    ...{ name, global },
    granted: names.filter((one) => !isRestriction(one)),
    barred: names.filter(isRestriction),
  };
}

export const roleWith = (role: Role, { name, global, granted, barred }: RoleFields): Role =>
  Object.assign(new Role(), role, { name, global, permissions: new Permissions([...granted, ...barred]) });
