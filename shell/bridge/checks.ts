/** Tests for the arguments of a message from the page. */
export type Check<T> = (value: unknown) => value is T;

export const anything = (_value: unknown): _value is unknown => true;
export const text = (value: unknown): value is string => typeof value === 'string';
export const flag = (value: unknown): value is boolean => typeof value === 'boolean';
/**
 * Nothing is converted: "5", NaN and Infinity are refused.
 */
export const number = (value: unknown): value is number => Number.isFinite(value);
/**
 * isSafeInteger does not narrow the type, hence the Number() around a value that is a number
 * already. 0 passes; -1, 1.5 and 2 ** 53 do not.
 */
export const count = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;

export const webAddress = (value: unknown): value is string =>
  text(value) && URL.canParse(value) && /^https?:$/.test(new URL(value).protocol);

export const optional =
  <T>(check: Check<T>) =>
  (value: unknown): value is T | null | undefined =>
    value === null || value === undefined || check(value);

export const either =
  <A, B>(first: Check<A>, second: Check<B>) =>
  (value: unknown): value is A | B =>
    first(value) || second(value);

/**
 * Objects are compared by identity, so this suits plain values such as strings and numbers.
 */
export const oneOf =
  <const T>(...values: T[]) =>
  (value: unknown): value is T =>
    values.includes(value as T);

export const listOf =
  <T>(check: Check<T>) =>
  (value: unknown): value is T[] =>
    Array.isArray(value) && value.every(check);

/** Further members are let through. */
export const record =
  <T extends object>(members: { [K in keyof T]: Check<T[K]> }) =>
  (value: unknown): value is T =>
    typeof value === 'object' &&
    value !== null &&
    Object.entries<Check<unknown>>(members).every(([name, check]) => check(Reflect.get(value, name)));
