import type { EventTimes } from '@base/event-days';
import dayjs, { type Dayjs } from 'dayjs';

export const SLOT_SIZE_IN_MINUTES = 30;
export const HOUR_SPLIT = 60 / SLOT_SIZE_IN_MINUTES;
/** The height of a slot, in rem. */
export const SLOT_HIGHT_VALUE = 1.5;

/** Where a timed event lies in the column of a day: `left` and `right` in percent, `top` and `height` in rem. */
export interface Block<T> {
  event: T;
  left: number;
  right: number;
  top: number;
  height: number;
}

/** An event's times with the starts of the slots that they fall into. */
interface Slotted {
  start: number;
  end: number;
  startSlot: number;
  endSlot: number;
}

function getStartingSlotTime(time: number): number {
  const moment = dayjs.unix(time);
  return time - (moment.minute() % SLOT_SIZE_IN_MINUTES) * 60 - moment.second();
}

const isStartingAfterFinishingEarlier = (x: Slotted, y: Slotted) =>
  x.start > y.start && y.end > x.end && x.end > y.start && y.end > x.start;
const areOverlappingSimple = (y: Slotted, x: Slotted) =>
  x.start > y.start && y.end >= x.start && x.end > y.end;
const areOverlappingInSameSlot = (x: Slotted, y: Slotted) => x.endSlot === y.startSlot;
const areOverlappingOnlyAtTheBeginingOfSlot = (x: Slotted, y: Slotted) =>
  x.end === y.start && x.end === x.endSlot;

function areConcurent(a: Slotted, b: Slotted): boolean {
  const eitherWay = (test: (x: Slotted, y: Slotted) => boolean) => test(a, b) || test(b, a);
  if (a.start === b.start || a.end === b.end || eitherWay(isStartingAfterFinishingEarlier)) return true;
  return (
    (eitherWay(areOverlappingSimple) || eitherWay(areOverlappingInSameSlot)) &&
    !eitherWay(areOverlappingOnlyAtTheBeginingOfSlot)
  );
}

function caluclateStartTopPosition(start: number, day: Dayjs): number {
  const time = dayjs.unix(Math.max(start, day.startOf('day').unix()));
  return time.hour() * HOUR_SPLIT + Math.floor(time.minute() / SLOT_SIZE_IN_MINUTES);
}

function caluclateEndTopPosition(end: number, day: Dayjs): number {
  const time = dayjs.unix(Math.min(end, day.endOf('day').unix()));
  return time.hour() * HOUR_SPLIT + Math.ceil(time.minute() / SLOT_SIZE_IN_MINUTES);
}

/** In slots, and at least one: in the hour that autumn repeats, the clock can show the end before the start. */
function calculateHeight({ start, end }: EventTimes, day: Dayjs): number {
  if (end < start) return 0;
  return Math.max(1, caluclateEndTopPosition(end, day) - caluclateStartTopPosition(start, day));
}

/** The timed events of a day in the order of their starts. Concurrent ones share the column's width. */
export function layOutDay<T extends EventTimes>(events: readonly T[], day: Dayjs): Block<T>[] {
  const timed = events.filter(({ allDay }) => !allDay).sort((one, other) => one.start - other.start);
  const slotted = timed.map(({ start, end }) => ({
    start,
    end,
    startSlot: getStartingSlotTime(start),
    endSlot: getStartingSlotTime(end),
  }));
  let free = 100;
  return timed.map((event, index) => {
    const count = (others: Slotted[]) => others.filter((other) => areConcurent(slotted[index], other)).length;
    const previous = count(slotted.slice(0, index));
    const next = count(slotted.slice(index + 1));
    if (previous === 0) free = 100;
    const share = free / (1 + next);
    const left = free === 100 ? previous * share : 100 - free;
    if (next > 0) free -= share;
    return {
      event,
      left,
      right: next === 0 ? 0 : 100 - share - left,
      top: caluclateStartTopPosition(event.start, day) * SLOT_HIGHT_VALUE,
      height: calculateHeight(event, day) * SLOT_HIGHT_VALUE,
    };
  });
}
