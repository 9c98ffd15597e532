/*
 * Checks where `nextView` puts the drawn rows and the resting message when a list opens, grows or
 * is replaced. The table runs single steps from a few prepared views, while the last test chains
 * several calls, each fed with an earlier result. Ranges are compared as the ids of the first and
 * last drawn row, not as indexes.
 */
import { Message } from '@core/models/chats/message';
import { describe, expect, it } from 'vitest';
import { type ListView, nextView } from './list-view';

/** Messages by their ids; those from `unread` on were not read yet. */
const messages = (from: number, to: number, unread = Infinity): Message[] =>
  Array.from({ length: to - from + 1 }, (_, at) =>
    Object.assign(new Message(), { id: from + at, unread: from + at >= unread }),
  );
/**
 * Ids start at 1, so a `line` of 0 in the table finds nothing and stands for no line.
 */
const withId = (list: readonly Message[], id: number) => list.find((message) => message.id === id) ?? null;
const shown = messages(101, 200);
/**
 * Draws the ids 181 to 200. With these 20 rows, `nextView` keeps up to 34 (20 + 14) before it
 * starts a new range: 205 as the last id makes 25 rows and is kept, 400 would make 220 and is not.
 */
const atEnd: ListView = {
  messages: shown,
  range: { start: 80, end: 100 },
  phase: 'with reserve',
  follows: 'end',
  restsAt: null,
};
/**
 * It gets a `localId` but no `id`, so a view that holds only this message counts as having no page
 * yet.
 */
const waiting = [Object.assign(new Message(), { localId: 'waiting', ownMessage: true })];
const unloaded: ListView = { ...atEnd, messages: waiting, range: { start: 0, end: 1 } };
const elsewhere: ListView = { ...atEnd, range: { start: 20, end: 40 }, follows: 'nothing' };

describe('nextView', () => {
  it.each([
    ['opens at the end', null, messages(1, 100), 0, { range: [87, 100], rest: undefined }],
    ['opens where the user stopped reading', null, messages(1, 100, 50), 50, { range: [36, 63], rest: 50 }],
    [
      'does so also after what waits to be sent',
      unloaded,
      [...messages(1, 99, 50), ...waiting],
      50,
      { range: [36, 63], rest: 50 },
    ],
    ['follows the end', atEnd, messages(101, 205), 0, { range: [181, 205], rest: undefined }],
    ['goes to the end of many', atEnd, messages(101, 400), 0, { range: [387, 400], rest: undefined }],
    ['stops at what was not seen', atEnd, messages(101, 400, 201), 201, { range: [187, 214], rest: 201 }],
    ['begins with the first new one', atEnd, messages(101, 205, 202), 0, { range: [181, 205], rest: 202 }],
    ['also of many', atEnd, messages(101, 400, 201), 0, { range: [187, 214], rest: 201 }],
    ['passes what was seen', atEnd, messages(101, 205), 201, { range: [181, 205], rest: undefined }],
    ['keeps its rows', elsewhere, messages(51, 400, 201), 201, { range: [121, 140], rest: undefined }],
    ['starts anew with other messages', elsewhere, messages(1, 50), 0, { range: [37, 50], rest: undefined }],
  ])('%s', (_, view, list, line, expected) => {
    const { range, restsAt, follows } = nextView(view, list, withId(list, line));
    const ids = list.slice(range.start, range.end).map(({ id }) => id);
    expect({ range: [ids[0], ids.at(-1)], rest: restsAt?.id }).toEqual(expected);
    // The list of 50 shares no message with `elsewhere`, so that view is not kept and follows the
    // end again.
    expect(follows).toBe(view !== elsewhere || list.length === 50 ? 'end' : 'nothing');
  });

  it('stays at what was not seen until the user has read it, also when more of it comes before', () => {
    // The ids 201 to 300 are left out, so the first unread message is 301 until the whole list
    // arrives.
    const gap = [...shown, ...messages(301, 400, 301)];
    const resting = nextView(atEnd, gap, withId(gap, 301));
    expect(resting.restsAt?.id).toBe(301);
    const whole = messages(101, 400, 201);
    // With `follows` at 'nothing', new messages are not searched; 201 is found because the line
    // now stands above the message rested at, and is unread.
    const further = nextView({ ...resting, follows: 'nothing' } as const, whole, withId(whole, 201));
    expect(further.restsAt?.id).toBe(201);
    // Changes the very objects that `further` holds, so its resting message is read now too.
    for (const message of whole) message.unread = false;
    expect(nextView(further, [...whole], withId(whole, 201)).restsAt).toBeNull();
    const later = [...whole, ...messages(401, 401, 401)];
    // The line at 401 is unread but lies below the old resting place, so it must not pull the list
    // down.
    expect(nextView(further, later, withId(later, 401)).restsAt).toBeNull();
  });
});
