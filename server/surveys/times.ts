import { refuse } from '../kernel/refusal';

/** The end of the year 9999. */
const LAST_TIME = 253_402_300_799;

/** Refuses what no client can show. They read 0 as no time at all. */
export function requireTimes(...times: (number | null)[]): void {
  if (times.some((time) => time === 0 || Math.abs(time ?? 0) > LAST_TIME))
    refuse('invalid_value', 'This is no point in time');
}
