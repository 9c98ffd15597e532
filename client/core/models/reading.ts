/**
 * How every model reads a server answer. The server is loose with kinds: numbers come as texts,
 * flags as 1 or "1", a missing record as null, false or an empty list. Each helper takes any of that.
 */

import { StringUtils, type Underscored } from '@base/text/string-utils';

/** A server answer before a model has read it. */
export type Json = any;

/** A record of `@base/protocol/` as any server may send it: fields may be missing, or of another kind. */
export type Loose<Sent> = { readonly [Name in keyof Sent]?: Json };

export interface Deserializable {
  /** gives the model itself, or null for a record that makes no model */
  deserialize(json: Json): unknown;
}

/** False for false, 0 and the empty text; the text "0" counts as true. */
export const flag = (value: unknown): boolean => Boolean(value);

/** A setting that goes back to the server as it came. It was sent there as a text, and may come as one: "0" means off. */
export const setting = (value: unknown): boolean => value !== '0' && value !== 'false' && flag(value);

export const text = (value: unknown): string =>
  typeof value === 'string' ? value : typeof value === 'number' ? String(value) : '';

/** The leading whole number of a number or text. */
export const integer = (value: unknown): number | null => {
  const number = typeof value === 'number' ? Math.trunc(value) : parseInt(String(value), 10);
  return Number.isFinite(number) ? number : null;
};

/** Also a sent 0 gives the other value. */
export const integerOr = <T>(value: unknown, other: T): number | T => integer(value) || other;

export const float = (value: unknown): number | null => {
  const number = parseFloat(String(value));
  return Number.isFinite(number) ? number : null;
};

export const integerOrZero = (value: unknown): number => integerOr(value, 0);

export const integerOrNone = (value: unknown): number | null => integerOr(value, null);

/** Unix seconds, with fraction, to a date; without a value an invalid date. */
export const time = (value: unknown): Date => new Date(Math.round((float(value) ?? NaN) * 1000));

export const timeOrNone = (value: unknown): Date | null => (value ? time(value) : null);

export const unixSeconds = (date: Date | null): number | null => (date ? date.getTime() / 1000 : null);

export const model = <T extends Deserializable>(type: new () => T, json: Json): T | null => {
  if (!json) return null;
  const read = new type();
  return read.deserialize(json) ? read : null;
};

export const listOf = <T extends Deserializable>(type: new () => T, json: Json): T[] =>
  Array.isArray(json) ? json.map((item: Json) => model(type, item)).filter((item) => item !== null) : [];

export const listOfValues = <T>(json: Json): T[] => (Array.isArray(json) ? (json as T[]) : []);

/** A value copied as the server sends it, or null. */
export const asSent = <Value>(value: Json): Value | null => value ?? null;

type Reader = (value: Json) => unknown;

type Fields<Readers> = {
  [Field in keyof Readers]: Readers[Field] extends Reader
    ? ReturnType<Readers[Field]>
    : Readers[Field] extends readonly [unknown, (value: Json) => infer Value]
      ? Value
      : never;
};

/** The fields whose own name is not that of a sent value. */
type Unsent<Readers, Sent> = {
  [Field in keyof Readers]: Readers[Field] extends Reader
    ? Underscored<Field & string> extends keyof Sent
      ? never
      : Field
    : never;
}[keyof Readers];

interface ModelOf<Sent> {
  deserialize(json: Loose<Sent>): this;
}

/**
 * The class of a model that only takes over a record: each field with its reader, which also gives a new model's value.
 * "userId" is read from "user_id"; a field that is sent under another name tells that name first. The models that are
 * made by the thousand have their reading written out, as that is faster.
 */
export const modelOf =
  <Sent>() =>
  <Readers extends Record<string, Reader | [sentAs: keyof Sent, read: Reader]>>(
    readers: Readers,
  ): [Unsent<Readers, Sent>] extends [never]
    ? new () => Fields<Readers> & ModelOf<Sent>
    : Unsent<Readers, Sent> => {
    const fields = Object.entries(readers).map(([field, reader]): [string, string, Reader] =>
      typeof reader === 'function'
        ? [field, StringUtils.camelCaseToUnderscore(field), reader]
        : [field, ...(reader as [string, Reader])],
    );
    const read = (model: Json, json: Json): Json => {
      for (const [field, name, reader] of fields) model[field] = reader(json?.[name]);
      return model;
    };
    return class {
      constructor() {
        read(this, null);
      }

      deserialize(json: Json): this {
        return json ? read(this, json) : this;
      }
    } as never;
  };
