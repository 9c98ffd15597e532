/*
 * Builds the filter menus of the users table, each keyed by a field of UserFilters. The status and
 * expiry menus have fixed options, while those for roles and groups are made from the lists passed
 * in and so grow once these arrive.
 */
import type { Role } from '@core/models/company/role';
import type { UserGroup } from '@core/models/people/user-group';
import { roleName } from '@kit/chips/chip-name';
import type { FilterMenu } from '@kit/lists/options-list.component';
import { UserStatusFilter as Filter, type UserFilters } from './user-settings-table-data-manager';

const TEXTS = 'dashboard.companySettings.user.filter';

export function filterMenus(
  roles: readonly Role[],
  groups: readonly UserGroup[],
  edition: string,
): FilterMenu[] {
  // Roles and groups take several choices at once, matching UserFilters, where these two are
  // arrays and the other two single values.
  const menu = (key: keyof UserFilters, header: string, options: FilterMenu['options']): FilterMenu => ({
    key,
    header,
    options,
    placeholder: `${TEXTS}.placeholder`,
    multiple: key === 'roles' || key === 'groups',
  });
  // The groups menu begins with a string value among numeric ids. The table's listing() takes it
  // out again and sends it as a flag of its own.
  return [
    menu('status', `${TEXTS}.label.status`, [
      { value: Filter.Activated, text: `${TEXTS}.status.activated` },
      { value: Filter.Deactivated, text: `${TEXTS}.status.deactivated` },
      { value: Filter.NotActivated, text: `${TEXTS}.status.notActivated` },
      { value: Filter.Expired, text: `${TEXTS}.status.expired` },
    ]),
    menu('expiry', `${TEXTS}.label.expiry`, [
      { value: Filter.Unlimited, text: `${TEXTS}.expiry.unlimited` },
      { value: Filter.Limited, text: `${TEXTS}.expiry.limited` },
    ]),
    menu(
      'roles',
      `${TEXTS}.label.roles`,
      roles.map((role) => ({ value: role.id, text: roleName(role, edition).text })),
    ),
    menu('groups', `${TEXTS}.label.contactGroups`, [
      { value: Filter.WithoutContactGroup, text: `${TEXTS}.label.noContactGroups` },
      ...groups.map(({ id, name }) => ({ value: id, text: name })),
    ]),
  ];
}
