import { refuse } from './refusal';

/** How one form field is written. `read` gets the field's text and refuses what is not written so. */
export interface Field<T> {
  readonly optional: boolean;
  read(text: string, name: string): T;
}

export type Fields = Record<string, Field<unknown>>;
type OptionalNames<F extends Fields> = {
  [K in keyof F]: undefined extends ReturnType<F[K]['read']> ? K : never;
}[keyof F];
/** The values that a handler receives for its fields. */
export type Values<F extends Fields> = {
  [K in Exclude<keyof F, OptionalNames<F>>]: ReturnType<F[K]['read']>;
} & { [K in OptionalNames<F>]?: ReturnType<F[K]['read']> };

function field<T>(form: string, parse: (text: string) => T | typeof WRONG): Field<T> {
  return {
    optional: false,
    read(text, name) {
      const value = parse(text);
      return value === WRONG ? refuse('invalid_parameters', `"${name}" must be ${form}`) : (value as T);
    },
  };
}
const WRONG = Symbol('not written as declared');

/** Far beyond what a client sends. Deeper JSON could not be stored, and a longer list would stall everybody. */
const MAX_DEPTH = 32;
const MAX_ITEMS = 10_000;
const MAX_JSON_LENGTH = 8 * 1024 * 1024;

/** Whether data from a client is shallow and short enough to work with. */
export function isWithinBounds(value: unknown, depth = 0): boolean {
  if (typeof value !== 'object' || value === null || ArrayBuffer.isView(value)) return true;
  const items = Object.values(value);
  return (
    depth < MAX_DEPTH && items.length <= MAX_ITEMS && items.every((item) => isWithinBounds(item, depth + 1))
  );
}

function parseJson(text: string): unknown {
  if (text.length > MAX_JSON_LENGTH) return WRONG;
  try {
    const value: unknown = JSON.parse(text);
    return isWithinBounds(value) ? value : WRONG;
  } catch {
    return WRONG;
  }
}

const isInteger = (text: string) => /^-?\d{1,15}$/.test(text);

export const limitedText = (most: number) =>
  field<string>(`a text of at most ${most} characters`, (value) => (value.length <= most ? value : WRONG));

/** As long as a message may be: the 30,000 characters of the composer take up to six times the room, encrypted. */
export const text = limitedText(200_000);
/** What is in lists, such as the name of a channel. */
export const shortText = limitedText(255);
/** A picture in Base64; its size is checked where it is kept. */
export const picture = field<string>('a picture', (value) => value);
export const integer = field<number>('a whole number', (value) => (isInteger(value) ? Number(value) : WRONG));
export const decimal = field<number>('a number', (value) =>
  /^-?\d+(\.\d+)?(e-?\d+)?$/.test(value) ? Number(value) : WRONG,
);
export const boolean = field<boolean>('"true" or "false"', (value) =>
  value === 'true' ? true : value === 'false' ? false : WRONG,
);
/** A point in time, in whole unix seconds. */
export const seconds = integer;
/** Texts joined by commas; an empty text is an empty list. */
export const texts = field<string[]>('texts joined by commas', (value) => {
  const items = value ? value.split(',', MAX_ITEMS + 1) : [];
  return items.length <= MAX_ITEMS ? items : WRONG;
});

export const oneOf = <const T extends string>(...choices: T[]) =>
  field<T>(`one of ${choices.join(', ')}`, (value) => choices.find((choice) => choice === value) ?? WRONG);

/** JSON text. Without a test the value is unknown; the fields below serve the common shapes. */
export const json = <T = unknown>(form = 'JSON', test?: (value: unknown) => value is T) =>
  field<T>(form, (value) => {
    const parsed = parseJson(value);
    return parsed === WRONG || (test && !test(parsed)) ? WRONG : (parsed as T);
  });

const isList =
  <T>(test: (item: unknown) => item is T) =>
  (value: unknown): value is T[] =>
    Array.isArray(value) && value.every(test);
const isText = (item: unknown): item is string => typeof item === 'string';
const isWhole = (item: unknown): item is number => Number.isSafeInteger(item);
const isRecord = (item: unknown): item is Record<string, unknown> =>
  typeof item === 'object' && item !== null && !Array.isArray(item);

const integers = json('a JSON list of whole numbers', isList(isWhole));
/** Ids, each once: thousands of answers about the same record would stall everybody. */
export const jsonIntegers: Field<number[]> = {
  ...integers,
  read: (value, name) => [...new Set(integers.read(value, name))],
};
export const jsonTexts = json('a JSON list of texts', isList(isText));
export const jsonRecord = json('a JSON record', isRecord);
export const jsonRecords = json('a JSON list of records', isList(isRecord));

/** The field may be missing. */
export const optional = <T>(inner: Field<T>): Field<T | undefined> => ({ ...inner, optional: true });

/** The field carries JSON that may be the text "null". */
export const nullable = <T>(inner: Field<T>): Field<T | null> => ({
  optional: inner.optional,
  read: (value, name) => (value === 'null' ? null : inner.read(value, name)),
});

/** Reads a form by its declaration. A field that nobody declared is refused: a typing error must not pass silently. */
export function readFields<F extends Fields>(fields: F, form: URLSearchParams): Values<F> {
  for (const name of form.keys()) {
    if (!Object.hasOwn(fields, name))
      refuse('invalid_parameters', `${JSON.stringify(name)} is not a field of this path`);
    if (form.getAll(name).length > 1) refuse('invalid_parameters', `${JSON.stringify(name)} was sent twice`);
  }
  const values: Record<string, unknown> = {};
  for (const [name, declared] of Object.entries(fields)) {
    const value = form.get(name);
    if (value !== null) values[name] = declared.read(value, name);
    else if (!declared.optional) refuse('missing_values', `"${name}" is missing`);
  }
  return values as Values<F>;
}
