/*
 * Tests `MessageSearch` against sources with prepared slices, and the date arithmetic of
 * `withMovedEnd`.
 */
import { Message } from '@core/models/chats/message';
import { ApiError } from '@core/request/api-error';
import { expect, it } from 'vitest';
import { deletion } from '../message-view/history/message-changes';
import { MessageSearch, type SearchSource, type Slice } from './message-search';
import { withMovedEnd } from './search-range';

const message = (id: number, text: string) => Object.assign(new Message(), { id, text });
const ids = (search: MessageSearch) => search.hits().map(({ id }) => id);

/**
 * Each call hands out the next slice. An `ApiError` is returned, not thrown, as `MessageSearch`
 * tells failures by the type of the answer.
 */
const sourceOf = (...slices: (Slice | ApiError | Promise<Slice>)[]): SearchSource => ({
  nextSlice: async () => slices.shift()!,
  textOf: ({ text }) => text,
  withoutDeleted: async (matches) => matches,
});

it('finds every word in any order and case, each message once, and goes on after a failed slice', async () => {
  const search = new MessageSearch();
  const first = { messages: [message(4, 'hello'), message(3, 'World, HELLO')], isLast: false };
  const oldest = message(1, 'hello world');
  const last = { messages: [message(3, 'World, HELLO'), oldest, oldest], isLast: true };
  // Message 4 lacks "world". The failure keeps hit 3 on screen, and the next slice repeats 3 and
  // holds 1 twice, yet each is added once.
  await search.start(' Hello  world ', sourceOf(first, new ApiError(), last));
  expect([search.state(), ids(search)]).toEqual(['failed', [3]]);
  await search.loadMore();
  expect([search.state(), ids(search)]).toEqual(['done', [3, 1]]);
});

it('shows many hits in steps, without those deleted meanwhile', async () => {
  const search = new MessageSearch();
  const messages = Array.from({ length: 50 }, (_, at) => message(at + 1, 'gateway'));
  await search.start('gate', sourceOf({ messages, isLast: true }));
  expect([search.state(), ids(search).length]).toEqual(['paused', 30]);
  // Message 1 is already shown and 50 still waits, so both lists must drop theirs: 29 shown and 19
  // waiting make 48.
  for (const id of [1, 50]) search.apply(deletion(id, false));
  await search.loadMore();
  expect([search.state(), ids(search).length]).toEqual(['done', 48]);
});

it('keeps a late slice out of the next search, and ignores a blank term', async () => {
  const search = new MessageSearch();
  let answer!: (slice: Slice) => void;
  const replaced = search.start('old', sourceOf(new Promise((resolve) => (answer = resolve))));
  // The blank term still ends the running search, so the answer below arrives for a run that is no
  // longer current.
  await search.start('  ', sourceOf({ messages: [message(2, 'anything')], isLast: true }));
  answer({ messages: [message(1, 'old')], isLast: true });
  await replaced;
  expect([search.state(), ids(search)]).toEqual(['idle', []]);
});

it('moves the other end of a range that would get too long', () => {
  // The ends may lie 93 days apart: 1 January leads to 4 April, and 30 June back to 29 March. The
  // noon times widen to whole days.
  const range = { start: new Date(2025, 0, 1, 12), end: new Date(2025, 5, 30, 12) };
  expect(withMovedEnd(range, 'start', 93)).toEqual({
    start: new Date(2025, 0, 1),
    end: new Date(2025, 3, 4, 23, 59, 59, 999),
  });
  expect(withMovedEnd(range, 'end', 93).start).toEqual(new Date(2025, 2, 29));
});
