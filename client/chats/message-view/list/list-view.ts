import type { Message } from '@core/models/chats/message';
import { messageKey } from '../history/loaded-messages';
import { type RowRange, covers, follow, sizeOf } from './row-window';

/** What is drawn of a list of messages, and where it rests. */
export interface ListView {
  readonly messages: readonly Message[];
  readonly range: RowRange;
  /** First what comes into sight is drawn; when that is painted, a reserve of rows around it. */
  readonly phase: 'in sight' | 'with reserve';
  /** The end stays in sight, whatever comes. */
  readonly followsEnd: boolean;
  /** The beginning of what the user has not seen: until they scroll, it is not moved out of sight. */
  readonly restsAt: Message | null;
  /**
   * Came while the end was followed, and is shown from its beginning: it may be taller than the screen. Kept while only
   * own messages hide the end, so that what comes next is shown as well.
   */
  readonly arrived: Message | null;
}

/** Drawn at first, before anything could be measured: about a screenful. */
export const FIRST_ROWS = 14;

/** The rows around the one at this place; the last ones when it is near the end. */
export function rowsAround(messages: readonly Message[], at: number): RowRange {
  const end = { start: Math.max(messages.length - FIRST_ROWS, 0), end: messages.length };
  if (at >= end.start) return end;
  return { start: Math.max(at - FIRST_ROWS, 0), end: Math.min(at + FIRST_ROWS, messages.length) };
}

/** The view after the list has changed. `line` is the message above which the user stopped reading. */
export function nextView(
  view: ListView | null,
  messages: readonly Message[],
  line: Message | null,
): ListView {
  const placeOf = (one: Message | null | undefined) =>
    one ? messages.findLastIndex((message) => messageKey(message) === messageKey(one)) : -1;
  const lineAt = placeOf(line);
  const kept = view && follow(view.range, view.messages, messages, messageKey);
  if (!kept) {
    const range = rowsAround(messages, lineAt < 0 ? messages.length : lineAt);
    return {
      messages,
      range,
      phase: 'in sight',
      followsEnd: true,
      restsAt: messages[lineAt] ?? null,
      arrived: null,
    };
  }
  const restedAt = placeOf(view.restsAt);
  const followsEnd = view.followsEnd || !!view.arrived;
  // What others write stands before the user's own messages that are on their way.
  const last = placeOf(view.messages.findLast((message) => message.id && placeOf(message) >= 0));
  const isNew = ({ ownMessage }: Message, at: number) => at > last && !ownMessage;
  const firstNew = followsEnd ? messages.findIndex(isNew) : -1;
  const hasNew = firstNew >= 0;
  // More of it may come before. A line further down must not take the user away from what they read.
  const isMoved = lineAt <= restedAt || (hasNew && lineAt >= firstNew);
  // The first of several new messages was taken for read, as it is shown from its beginning.
  const isSecond = hasNew && lineAt === firstNew + 1;
  const restAt = isSecond ? firstNew : isMoved ? lineAt : restedAt;
  const restsAt = isSecond || messages[restAt]?.unread ? messages[restAt] : null;
  const most = sizeOf(view.range) + FIRST_ROWS;
  const isSingle = firstNew === messages.findLastIndex(isNew);
  const arrived = messages[hasNew ? (isSingle ? firstNew : -1) : placeOf(view.arrived)] ?? null;
  // Thousands of missed messages may have come between two drawn rows.
  const end = followsEnd ? messages.length : Math.min(kept.end, kept.start + most);
  const range = { start: kept.start, end };
  const isInRange = !restsAt || covers(range, { start: restAt, end: restAt + 1 });
  if (sizeOf(range) <= most && isInRange) return { ...view, messages, range, followsEnd, restsAt, arrived };
  // Only what comes into sight of many new messages shows at once, before the rows around it are drawn.
  const goal = restsAt ? restAt : messages.length;
  return { ...view, messages, range: rowsAround(messages, goal), phase: 'in sight', restsAt, arrived };
}
