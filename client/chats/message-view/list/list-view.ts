import type { Message } from '@core/models/chats/message';
import { messageKey } from '../history/loaded-messages';
import { type RowRange, covers, follow, sizeOf } from './row-window';

/**
 * What is drawn of a list of messages, and where it rests.
 *
 * A chat opens with its end in sight, or where the user stopped reading. When something new comes, `nextView` decides
 * where the list goes: to the first message that the user has not seen, if they were following; else it stays with the
 * rows that they read. The scroller then moves there, and says in `follows` what it will show by itself from now on.
 * Whoever scrolls lets go of all this, and follows again at the end.
 */
export interface ListView {
  readonly messages: readonly Message[];
  /** The drawn rows. */
  readonly range: RowRange;
  /** First what comes into sight is drawn; when that is painted, a reserve of rows around it. */
  readonly phase: 'in sight' | 'with reserve';
  /** Everything that comes at the end; or, while own messages hide the end, only what others write; or nothing. */
  readonly follows: 'end' | 'others' | 'nothing';
  /** The first message that the user had not seen. It stays in sight until they scroll, or have read it and more comes. */
  readonly restsAt: Message | null;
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
  // Before the first page, only what the user has written may be there.
  const hasPage = view?.messages.some(({ id }) => id);
  const kept = view && hasPage && follow(view.range, view.messages, messages, messageKey);
  if (!kept) {
    const range = rowsAround(messages, lineAt < 0 ? messages.length : lineAt);
    return { messages, range, phase: 'in sight', follows: 'end', restsAt: messages[lineAt] ?? null };
  }
  // What others write stands before the user's own messages that are on their way.
  const last = placeOf(view.messages.findLast((message) => message.id && placeOf(message) >= 0));
  const isNew = ({ unread, ownMessage }: Message, at: number) => at > last && unread && !ownMessage;
  const restedAt = placeOf(view.restsAt);
  // More may come before it. A line further down must not take the user away from what they read.
  const unseen = [Math.min(lineAt, restedAt), restedAt].find((at) => messages[at]?.unread);
  const restAt = unseen ?? (view.follows === 'nothing' ? -1 : messages.findIndex(isNew));
  const restsAt = messages[restAt] ?? null;
  const most = sizeOf(view.range) + FIRST_ROWS;
  // Thousands of missed messages may have come between two drawn rows.
  const end = view.follows === 'nothing' ? Math.min(kept.end, kept.start + most) : messages.length;
  const range = { start: kept.start, end };
  const isInRange = !restsAt || covers(range, { start: restAt, end: restAt + 1 });
  if (sizeOf(range) <= most && isInRange) return { ...view, messages, range, restsAt };
  // Only what comes into sight of many new messages shows at once, before the rows around it are drawn.
  const goal = restsAt ? restAt : messages.length;
  return { ...view, messages, range: rowsAround(messages, goal), phase: 'in sight', restsAt };
}
