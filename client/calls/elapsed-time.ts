/**
 * Formats durations given in seconds. Fractions are cut off, not rounded, and minutes and seconds
 * are padded: 267.9 gives "04:27".
 */
const twoDigits = (value: number) => String(Math.floor(value)).padStart(2, '0');

/** "04:27"; the minutes go on past an hour. */
export const minutesAndSeconds = (seconds: number): string =>
  `${twoDigits(seconds / 60)}:${twoDigits(seconds % 60)}`;

/** "59:59", then "1:00:00". */
export const elapsedTime = (seconds: number): string =>
  seconds < 3600
    ? minutesAndSeconds(seconds)
    : `${Math.floor(seconds / 3600)}:${minutesAndSeconds(seconds % 3600)}`;
