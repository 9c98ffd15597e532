/** A translation key; with a count, its text follows that number and begins with a blank. */
export interface Remaining {
  key: string;
  count?: number;
}

const minute = 60_000;
const day = 24 * 60 * minute;
const prefix = 'dashboard.settings.navigation.account.company.expiry';
const unlimited = { key: `${prefix}.unlimited` };
const expired = { key: 'dashboard.settings.navigation.account.company.filter.status.expired' };

const wallClock = (date: Date) => date.getTime() - date.getTimezoneOffset() * minute;
const daysUntil = (end: Date, now: Date) => Math.trunc((wallClock(end) - wallClock(now)) / day);
const counted = (count: number, singular: string, plural: string): Remaining =>
  count === 1 ? { key: singular } : { key: plural, count };

/** A membership is counted in whole days. */
export function membershipRemaining(end: Date | null, now = new Date()): Remaining {
  if (!end) return unlimited;
  const days = daysUntil(end, now);
  if (days < 0) return expired;
  return days ? counted(days, `${prefix}.singular`, `${prefix}.plural`) : { key: `${prefix}.today` };
}

/** A registration key may live for only an hour, so its last day is counted in hours and minutes. */
export function keyRemaining(end: Date | null, now = new Date()): Remaining {
  if (!end || daysUntil(end, now)) return membershipRemaining(end, now);
  const minutes = Math.trunc((end.getTime() - now.getTime()) / minute);
  if (minutes <= 0) return expired;
  return minutes < 60
    ? counted(minutes, `${prefix}.minutes.singular`, `${prefix}.minutes.plural`)
    : counted(Math.trunc(minutes / 60), `${prefix}.hours.singular`, `${prefix}.hours.plural`);
}
