import { unixNow } from './clock';
import type { Id, Table } from './table';

const MAX_WRONG = 10;
const REST_SECONDS = 300;

/** Wrong passwords and codes for one thing, counted until the right one comes. */
export interface WrongGuesses<K extends Id> {
  id: K;
  count: number;
  last: number;
}

const isRecent = ({ last }: { last: number }) => unixNow() - last < REST_SECONDS;

/**
 * After too many wrong guesses even the right one is refused for a while. Ask after the password was compared: that takes
 * a moment, and guesses that come together would otherwise all pass before the first is counted.
 */
export function mustRest<K extends Id>(guesses: Table<WrongGuesses<K>>, id: K | undefined): boolean {
  const wrong = guesses.get(id);
  return !!wrong && wrong.count >= MAX_WRONG && isRecent(wrong);
}

export function countWrongGuess<K extends Id>(guesses: Table<WrongGuesses<K>>, id: K): void {
  for (const old of guesses.all()) if (!isRecent(old)) guesses.delete(old.id);
  guesses.put({ id, count: (guesses.get(id)?.count ?? 0) + 1, last: unixNow() });
}
