/** What most slices of the store are made of. */

export interface PayloadAction<P = any> {
  readonly type: string;
  readonly payload?: P;
}

export type ById<T> = ReadonlyMap<number, T>;

interface Keyed {
  readonly id: number;
}

/** A slice that holds the last payload of one action type. */
export const valueReducer =
  <T>(type: string, initial: T) =>
  (value: T = initial, action: PayloadAction<T>): T =>
    action.type === type ? (action.payload as T) : value;

type Change<S> = (state: S, payload: any) => S;

/** A slice whose every change makes a new collection, so that all its selectors see it. */
export const collectionReducer =
  <S>(initial: S, changes: Record<string, Change<S>>) =>
  (state: S = initial, action: PayloadAction): S =>
    action.payload && Object.hasOwn(changes, action.type)
      ? changes[action.type](state, action.payload)
      : state;

export const setAll = <T extends Keyed>(_: ById<T>, items: readonly T[]): ById<T> =>
  new Map(items.map((item) => [item.id, item]));

export const putAll = <T extends Keyed>(map: ById<T>, items: readonly T[]): ById<T> =>
  new Map([...map, ...items.map((item) => [item.id, item] as const)]);

export const put = <T extends Keyed>(map: ById<T>, item: T): ById<T> => putAll(map, [item]);

export const replace = <T extends Keyed>(map: ById<T>, item: T): ById<T> =>
  map.has(item.id) ? put(map, item) : map;

export const remove = <T extends Keyed>(map: ById<T>, { id }: Keyed): ById<T> =>
  new Map([...map].filter(([key]) => key !== id));
