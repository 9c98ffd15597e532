/*
 * Turns users into the lines of an export table, a header and one row of strings per user. Both
 * functions list the same ten fixed columns in the same order and put the roles last, so a column
 * added to one needs its counterpart at the same place in the other.
 */
import type { Role } from '@core/models/company/role';
import type { User } from '@core/models/people/user';
import dayjs from 'dayjs';

type Translate = (key: string) => string;

/** The import knows these headers: see `column-mapping.ts`. */
export function exportHeader(text: Translate, roleColumns: number): string[] {
  // The number of roles varies, so they come last: with `roleColumns` 2 the header ends in columns
  // numbered 1 and 2.
  return [
    text('dashboard.companySettings.user.tablehead.forename'),
    text('dashboard.companySettings.user.tablehead.surname'),
    text('dashboard.companySettings.user.sort.byTimeJoined'),
    text('dashboard.companySettings.user.tablehead.lastLogin'),
    text('dashboard.companySettings.user.tablehead.accountStatus'),
    text('dashboard.companySettings.user.tablehead.validity'),
    'E-Mail',
    text('dashboard.companySettings.user.wizard.importList.externId'),
    text('dashboard.companySettings.user.newUserModal.table.key'),
    text('dashboard.companySettings.user.tablehead.contactGroups'),
    ...Array.from(
      { length: roleColumns },
      (_, index) => `${text('dashboard.companySettings.user.tablehead.role')} ${index + 1}`,
    ),
  ];
}

export function exportRow(user: User, groupNames: readonly string[], text: Translate): string[] {
  // Compared by day: a membership that expires today is still valid, and so is one without an
  // expiry.
  const isValid = !user.membershipExpiry || !dayjs(user.membershipExpiry).isBefore(dayjs(), 'day');
  const nameOf = ({ editable, name }: Role) => (editable ? name : text(`role.${name}`));
  return [
    user.firstName,
    user.lastName,
    user.joined?.toLocaleString() ?? '',
    user.lastLogin?.toLocaleString() ?? '',
    text(`dashboard.companySettings.user.states.${statusOf(user, isValid)}`),
    user.membershipExpiry?.toLocaleString() ?? '',
    user.email,
    user.tag,
    isValid && !user.active ? user.key : '',
    groupNames.map((name) => `${name} `).join(''),
    ...user.roles.map(nameOf),
  ];
}

/**
 * The order decides: a valid user who is not active is `notActive` even if also deactivated.
 */
function statusOf({ active, deactivated }: User, isValid: boolean) {
  if (isValid && !active) return 'notActive';
  if (deactivated) return 'deactivated';
  return isValid ? 'active' : 'deleted';
}
