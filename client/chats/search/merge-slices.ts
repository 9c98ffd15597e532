import type { Message } from '@core/models/chats/message';
import type { Slice } from './message-search';

/** Asks for the next messages, or again for the same after a failure `F`. */
export type NextSlice<F> = () => Promise<Slice | F>;

/** Reads several histories as one, still the newest messages first. */
export function mergeSlices<F>(
  sources: readonly NextSlice<F>[],
  isSlice: (answer: Slice | F) => answer is Slice,
): NextSlice<F> {
  const parts = sources.map((next) => ({ next, waiting: [] as readonly Message[], isLast: false }));
  return async () => {
    for (const part of parts) {
      while (!part.waiting.length && !part.isLast) {
        const slice = await part.next();
        if (!isSlice(slice)) return slice;
        part.waiting = slice.messages;
        part.isLast = slice.isLast;
      }
    }
    // Further back, a history that goes on may still have messages that belong in between.
    const reached = Math.max(
      ...parts.map(({ waiting, isLast }) => (isLast ? -Infinity : waiting.at(-1)!.id)),
    );
    const messages = parts.flatMap(({ waiting }) => waiting.filter(({ id }) => id >= reached));
    for (const part of parts) part.waiting = part.waiting.filter(({ id }) => id < reached);
    return {
      messages: messages.sort((a, b) => b.id - a.id),
      isLast: parts.every(({ waiting, isLast }) => isLast && !waiting.length),
    };
  };
}
