import { PERMISSIONS, type Permissions } from '@core/models/company/permissions';
import type { Role } from '@core/models/company/role';
import { mayGrant } from '@widgets/role-picker/user-role-picker.component';

const countRights = ({ permissions }: Role): number =>
  PERMISSIONS.filter((flag) => permissions[flag] && !flag.includes('restriction')).length;

/** What a new member gets unless somebody chooses: the built-in role of users, or all that members may do without administering anything. */
export function usualRoles(roles: readonly Role[], held: Permissions): Role[] {
  const ordinary = roles
    .filter((role) => mayGrant(role, held) && !role.permissions.hasAdminPermissions())
    .sort((a, b) => countRights(b) - countRights(a));
  return [ordinary.find(({ name }) => name === '{{user}}') ?? ordinary.at(0)].filter((role) => !!role);
}
