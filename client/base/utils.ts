/** Removes the indentation of every line; lines of white space alone stay. */
export const dedent = (text: string): string => text.replace(/^[ \t]+(?=\S)/gm, '');

/** Folder of the running page, with "/" at its end: paths of assets are appended to it. */
export function getAppBaseUrl(address = location.href): string {
  const page = address.includes('#') ? address.slice(0, address.lastIndexOf('#')) : address;
  return page.slice(0, page.lastIndexOf('/') + 1);
}

/** The first element for each value of `key`. */
export function uniqueByKey<T>(list: readonly T[], key: keyof T): T[] {
  const seen = new Set<unknown>();
  return list.filter((item) => !seen.has(item[key]) && seen.add(item[key]));
}

/** The promises' values in the order in which they came, at most `limit` awaited at a time, the last one first. */
export async function promisePool<T>(
  promises: readonly Promise<T>[] | null | undefined,
  limit: number,
): Promise<T[]> {
  const waiting = [...(promises ?? [])];
  const values: T[] = [];
  const awaitNext = async (): Promise<void> => {
    for (let next = waiting.pop(); next; next = waiting.pop()) values.push(await next);
  };
  await Promise.all(Array.from({ length: Math.min(limit, waiting.length) }, awaitNext));
  return values;
}

export interface ListDifference<T> {
  /** Elements of the old list that the new one also has. */
  intersection: T[];
  added: T[];
  removed: T[];
}

/** What a new list changes, its elements compared by `key` or, without one, as they are. */
export function diffLists<T>(newList: readonly T[], oldList: readonly T[], key?: keyof T): ListDifference<T> {
  const valueOf = (item: T): unknown => (key === undefined ? item : item[key]);
  const oldByValue = new Map<unknown, T>();
  for (const item of oldList) if (!oldByValue.has(valueOf(item))) oldByValue.set(valueOf(item), item);
  const newValues = new Set(newList.map(valueOf));
  return {
    intersection: newList.flatMap((item) => oldByValue.get(valueOf(item)) ?? []),
    added: newList.filter((item) => !oldByValue.has(valueOf(item))),
    removed: oldList.filter((item) => !newValues.has(valueOf(item))),
  };
}

export function readFileAsText(file: Blob | null | undefined, encoding = 'UTF-8'): Promise<string> {
  return new Promise((resolve, reject) => {
    if (!file) return reject('No file selected');
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = reader.onabort = reject;
    reader.readAsText(file, encoding);
  });
}

/** Text form of a compound key of the local databases. */
export const joinKeyPath = (names: readonly string[]): string => names.join(',');
