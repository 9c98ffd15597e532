import { ADMINISTRATION, PERMISSIONS, type Permission } from '@base/protocol/permissions';
import { StringUtils } from '@base/text/string-utils';

export { PERMISSIONS, type Permission } from '@base/protocol/permissions';

/** Worked out once: each user in each answer has permissions. */
const SERVER_NAMES = PERMISSIONS.map((flag) => [flag, StringUtils.camelCaseToUnderscore(flag)] as const);

/** Declares a flag for each permission; the constructor below sets them. */
const Flags = class {} as new () => Record<Permission, boolean>;

/** One flag for each permission; the server names those that are granted ("admin_list_users"). */
export class Permissions extends Flags {
  /** Granted names that this client has no flag for: kept, so that saving a role does not take them away. */
  readonly otherNames: string[];

  constructor(granted?: unknown) {
    super();
    const names = new Set(
      Object.values(granted ?? {}).filter((name): name is string => typeof name === 'string' && name !== ''),
    );
    for (const [flag, name] of SERVER_NAMES) this[flag] = names.delete(name);
    this.otherNames = [...names];
  }

  hasAdminPermissions(): boolean {
    return ADMINISTRATION.some((flag) => this[flag]);
  }

  serverNames(): string[] {
    return [...SERVER_NAMES.filter(([flag]) => this[flag]).map(([, name]) => name), ...this.otherNames];
  }
}
