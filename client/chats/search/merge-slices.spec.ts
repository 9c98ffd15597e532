/*
 * Checks that `mergeSlices` keeps the order across histories of uneven slices and passes a failure
 * on without losing messages.
 */
import type { Message } from '@core/models/chats/message';
import { mergeSlices } from './merge-slices';
import type { Slice } from './message-search';

const history = (...slices: (number[] | null)[]) => {
  const left = [...slices];
  return async (): Promise<Slice | null> => {
    const ids = left.shift()!;
    return ids && { messages: ids.map((id) => ({ id }) as Message), isLast: !left.length };
  };
};

it('reads several histories in the order of their messages, and asks again after a failure', async () => {
  const next = mergeSlices(
    [history([90, 70], [30, 10]), history([80, 60, 50], null, [40, 20]), history([])],
    (answer): answer is Slice => answer !== null,
  );
  const read: (number[] | null)[] = [];
  for (let isLast = false; !isLast;) {
    const slice = await next();
    read.push(slice && slice.messages.map(({ id }) => id));
    isLast = !!slice?.isLast;
  }
  // The first round stops at 70, as the first history may go on right below it, and the second at
  // 50. After the null, the retry brings the rest.
  expect(read).toEqual([[90, 80, 70], [60, 50], null, [40, 30, 20, 10]]);
});
