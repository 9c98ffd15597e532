/*
 * Checks both countdowns side by side with the same end times, to show where whole days and hours
 * or minutes part.
 */
import { expect, it } from 'vitest';
import { keyRemaining, membershipRemaining, type Remaining } from './days-remaining';

/**
 * Noon leaves room on both sides: five hours either way stay on the same date.
 */
const now = new Date(2026, 0, 14, 12);
/**
 * Shortens a result for the table below, so a count of 3 with '….expiry.plural' reads '3 plural'.
 */
const short = ({ key, count }: Remaining) =>
  `${count ?? ''} ${key.replace(/.*(expiry|status)\./, '')}`.trim();

it.each([
  [null, 'unlimited', 'unlimited'],
  [74 * 60, '3 plural', '3 plural'],
  [30 * 60, 'singular', 'singular'],
  [5 * 60, 'today', '5 hours.plural'],
  [90, 'today', 'hours.singular'],
  [30, 'today', '30 minutes.plural'],
  [1.5, 'today', 'minutes.singular'],
  [0.6, 'today', 'expired'],
  [-5 * 60, 'today', 'expired'],
  [-30 * 60, 'expired', 'expired'],
])('with %s minutes left, a membership reads "%s" and a key "%s"', (minutes, membership, key) => {
  const end = minutes === null ? null : new Date(now.getTime() + minutes * 60_000);
  expect([short(membershipRemaining(end, now)), short(keyRemaining(end, now))]).toEqual([membership, key]);
});
