/*
 * Checks the edge cases of the small helpers for addresses, text, lists and promises against
 * literal input.
 */
import { dedent, diffLists, getAppBaseUrl, promisePool, uniqueByKey } from './utils';

it('finds the folder of the page, whatever its route looks like', () => {
  expect(getAppBaseUrl('https://a.test/web/app/index.html')).toBe('https://a.test/web/app/');
  // The address is cut at its last "#" before the last "/" is looked for, so the slashes in
  // "/chats/5/x" do not count.
  expect(getAppBaseUrl('file:///opt/app/index.html#/chats/5/x')).toBe('file:///opt/app/');
});

it('removes indentation but keeps blank lines and line breaks', () => {
  expect(dedent('  a\n\t\t b  c \n   \n\n  d')).toBe('a\nb  c \n   \n\nd');
});

it('keeps the first element of each key', () => {
  const list = [
    { k: 'a', n: 1 },
    { k: 'b', n: 2 },
    { k: 'a', n: 3 },
  ];
  expect(uniqueByKey(list, 'k')).toEqual(list.slice(0, 2));
});

it('tells what a new list keeps, adds and removes', () => {
  expect(diffLists(['b', 'c'], ['a', 'b'])).toEqual({ intersection: ['b'], added: ['c'], removed: ['a'] });
  const old = [{ id: 1 }, { id: 2 }];
  const { intersection } = diffLists([{ id: 2 }], old, 'id');
  // The result holds the old list's own object, not the equal new one, so what refers to it stays
  // valid.
  expect(intersection[0]).toBe(old[1]);
  // Falsy elements survive because "??" drops nothing but null and undefined.
  expect(diffLists([0, ''], [0, '']).intersection).toEqual([0, '']);
});

it('awaits a limited number of promises, the last one first, and fails with any of them', async () => {
  const resolvers: (() => void)[] = [];
  const promises = [0, 1, 2].map(
    (value) => new Promise<number>((resolve) => (resolvers[value] = () => resolve(value))),
  );
  const pool = promisePool(promises, 1);
  resolvers.forEach((resolve) => resolve());
  // All three are resolved by now, but the single worker pops from the end: 2, then 1, then 0.
  expect(await pool).toEqual([2, 1, 0]);
  expect(await promisePool(undefined, 5)).toEqual([]);
  await expect(promisePool([Promise.resolve(1), Promise.reject(new Error('no'))], 5)).rejects.toThrow('no');
});
