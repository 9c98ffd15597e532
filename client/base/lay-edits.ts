/** What a form had opened and what it held when it tried to save. */
export type Attempt<T> = Pick<Versions<T>, 'opened' | 'wanted'>;

/** A record that several people change at the same time. */
export interface Versions<T> {
  /** With which the form opened. */
  opened: T;
  /** As the form holds it. */
  wanted: T;
  /** As the server has it now. */
  latest: T;
  /** The last attempt to save, of which a part may be stored. */
  tried?: Attempt<T>;
}

export interface LaidEdits<T> {
  /** The latest record with the user's edits in it. */
  record: T;
  /** Those of its fields that differ from the latest record. */
  changes: Partial<T>;
  /** Fields that somebody else has changed too, to something else than the user. */
  disputed: (keyof T)[];
}

/**
 * Lays what the user changed over the latest record, so that nothing comes back that others have changed since. Of lists,
 * additions and removals are merged; records in them are known by their `id`, and their order counts. Fields named `together` make
 * sense only with each other, and all come from one side.
 */
export function layEdits<T extends object>(
  { opened, wanted, latest, tried = { opened, wanted: opened } }: Versions<T>,
  together: readonly (readonly (keyof T)[])[] = [],
): LaidEdits<T> {
  const sides = [opened, wanted, latest, tried.opened, tried.wanted] as const;
  const single = (Object.keys(wanted) as (keyof T)[]).filter((key) => !together.flat().includes(key));
  const record = { ...latest };
  const disputed = new Set<keyof T>();
  for (const key of single) record[key] = merge(pick(sides, key), () => disputed.add(key)) as T[typeof key];
  for (const keys of together) {
    const parts = sides.map((side) => Object.fromEntries(keys.map((key) => [key, side[key]])));
    const dispute = () => {
      for (const key of keys) if (!isSame(latest[key], opened[key])) disputed.add(key);
    };
    Object.assign(record, choose(parts as unknown as Sides, dispute));
  }
  const changed = (Object.entries(record) as [keyof T, unknown][]).filter(
    ([key, value]) => !isSame(value, latest[key]),
  );
  return { record, changes: Object.fromEntries(changed) as Partial<T>, disputed: [...disputed] };
}

type Sides<T = unknown> = readonly [opened: T, wanted: T, latest: T, triedFrom: T, tried: T];

const pick = <T, K extends keyof T>(sides: Sides<T>, key: K): Sides<T[K]> =>
  sides.map((side) => side[key]) as unknown as Sides<T[K]>;

function merge(sides: Sides, dispute: () => void): unknown {
  const [, wanted, latest] = sides;
  if (isSame(wanted, latest)) return latest;
  if (sides.every(Array.isArray))
    return [...mergeParts(sides.map(byId) as unknown as Sides<Parts>, dispute).values()];
  if (sides.every(isRecord)) {
    const parts = sides.map((side) => new Map(Object.entries(side as object)));
    return Object.fromEntries(mergeParts(parts as unknown as Sides<Parts>, dispute));
  }
  return choose(sides, dispute);
}

type Parts = Map<unknown, unknown>;

/** A part that a side lacks is undefined there, so that adding and removing are changes like any other. */
function mergeParts(sides: Sides<Parts>, dispute: () => void): Parts {
  const [opened, wanted, latest] = sides;
  const merged: Parts = new Map();
  const order = isMoved(wanted, opened) ? [wanted, latest] : [latest, wanted];
  for (const key of new Set(order.flatMap((parts) => [...parts.keys()]))) {
    const part = merge(sides.map((parts) => parts.get(key)) as unknown as Sides, dispute);
    if (part !== undefined) merged.set(key, part);
  }
  return merged;
}

/** Whether the parts stand in another order than the former ones with the new ones after them. */
function isMoved(parts: Parts, former: Parts): boolean {
  const untouched = new Set([...[...former.keys()].filter((key) => parts.has(key)), ...parts.keys()]);
  const keys = [...parts.keys()];
  return [...untouched].some((key, index) => key !== keys[index]);
}

function choose([opened, wanted, latest, triedFrom, tried]: Sides, dispute: () => void): unknown {
  // What an earlier attempt has stored counts as opened, unless the form has read the record anew since.
  const former = isSame(tried, latest) && isSame(triedFrom, opened) ? latest : opened;
  if (isSame(wanted, latest) || isSame(wanted, former)) return latest;
  if (!isSame(latest, former)) dispute();
  return wanted;
}

const isRecord = (value: unknown): value is { id?: unknown } =>
  !!value && Object.getPrototypeOf(value) === Object.prototype;

/** An item without an id is new, and like no other. */
const byId = (list: readonly unknown[]): Parts =>
  new Map(list.map((item) => [(isRecord(item) && item.id) || item, item]));

/** Whether both say the same; the order of ids counts nothing. */
export const isSame = (one: unknown, other: unknown): boolean =>
  one === other || textOf(one) === textOf(other);

const textOf = (value: unknown): string | undefined =>
  JSON.stringify(value, (_key, part: unknown) =>
    Array.isArray(part) && !part.some(isRecord) ? part.map(textOf).sort() : part,
  );
