/** The rows from `start` up to `end` are drawn; the others are represented by the room they take. */
export interface RowRange {
  start: number;
  end: number;
}

/** The rows that lie between two distances from the end of the list, upwards. */
export function rowsBetween(heights: readonly number[], from: number, to: number): RowRange {
  let end = heights.length;
  let height = 0;
  while (end > 1 && height + heights[end - 1] <= from) height += heights[--end];
  let start = end;
  while (start > 0 && height < to) height += heights[--start];
  return { start, end };
}

export const sizeOf = ({ start, end }: RowRange): number => end - start;

export const covers = (drawn: RowRange, wanted: RowRange): boolean =>
  drawn.start <= wanted.start && drawn.end >= wanted.end;

export function heightOf(heights: readonly number[], start: number, end: number): number {
  let sum = 0;
  for (let at = start; at < end; at++) sum += heights[at];
  return sum;
}

/** The same rows after others came before, behind or between them; null when they are gone. */
export function follow<T>(
  { start, end }: RowRange,
  before: readonly T[],
  after: readonly T[],
  key: (item: T) => unknown,
): RowRange | null {
  if (end <= start || !after.length) return null;
  const [first, last] = [key(before[start]), key(before[end - 1])];
  const from = after.findIndex((item) => key(item) === first);
  const to = after.findLastIndex((item) => key(item) === last);
  return from < 0 || to < from ? null : { start: from, end: to + 1 };
}
