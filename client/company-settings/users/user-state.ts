import type { User } from '@core/models/people/user';
import { DateDiffPipe } from '@kit/text/date-diff.pipe';
import dayjs from 'dayjs';

const EXPIRY = 'dashboard.settings.navigation.account.company.expiry';

/** 0 on the same calendar day, else a fraction; negative for the past. */
const daysUntil = (end: Date, now: Date) => new DateDiffPipe().transform(end, false, now);

export const mayDeactivate = ({ active, deactivated }: User): boolean => !!active && !deactivated;
export const mayReactivate = ({ deactivated }: User): boolean => !!deactivated;

/** The translation keys of a member's status, and the colour of its chip. */
export function statusOf(
  user: User,
  now = new Date(),
): { keys: string[]; tone: 'success' | 'warning' | 'error' | null } {
  const deactivated = user.deactivated ? ['dashboard.companySettings.user.states.deactivated'] : [];
  if (user.membershipExpiry && daysUntil(user.membershipExpiry, now) < 0)
    return { keys: [...deactivated, 'dashboard.companySettings.user.filter.status.expired'], tone: 'error' };
  if (!user.active)
    return { keys: ['dashboard.companySettings.user.states.notActive', ...deactivated], tone: 'warning' };
  return user.deactivated
    ? { keys: deactivated, tone: null }
    : { keys: ['dashboard.companySettings.user.states.active'], tone: 'success' };
}

/** A finished text, followed by the text of a key. After the end, the days of the waiting period are counted down. */
export function validityOf(
  end: Date | null,
  waitingDays: number,
  now = new Date(),
): { text?: string; key?: string } {
  if (!end) return { key: 'dashboard.companySettings.user.states.unlimited' };
  const days = daysUntil(end, now);
  if (days === 0) return { key: `${EXPIRY}.today` };
  if (days > 0 || waitingDays + days <= 0) return { text: dayjs(end).format('DD.MM.YYYY') };
  return waitingDays + days > 1
    ? { text: String(waitingDays + Math.trunc(days)), key: `${EXPIRY}.plural` }
    : { key: `${EXPIRY}.singular` };
}
