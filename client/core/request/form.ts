import { HttpParameterCodec, HttpParams } from '@angular/common/http';
import { sleep } from '@base/sleep';
import { from, type Observable, of } from 'rxjs';

const LARGE_FIELD = 250_000;
const BLOB_PIECE = 1_000_000;

/** null and undefined are not sent; a date travels as whole unix seconds, a list joined by commas. */
export type FormValue = string | number | boolean | Date | null | undefined | readonly (string | number)[];
export type FormFields = Record<string, FormValue>;

/** A field that travels as JSON text; no value at all travels as the text "null". */
export const json = (value: unknown): string => JSON.stringify(value ?? null);

/** The same for a field that null still sends, as "null", and only undefined leaves out. */
export const jsonUnlessAbsent = (value: unknown): string | undefined => JSON.stringify(value);

/** The same for a field that is left out without a value. */
export const jsonIfGiven = (value: unknown): string | null =>
  value === null || value === undefined ? null : JSON.stringify(value);

/** Percent-encodes everything, "+" too: the server would read a bare one as a space. */
export class UrlParamCodec implements HttpParameterCodec {
  // Half an emoji, left by a cut text, has no encoding and would make the whole call fail.
  private encode = (text: string): string =>
    encodeURIComponent(text.replace(/\p{Surrogate}/gu, '\ufffd')).replaceAll('+', '%2B');

  encodeKey = this.encode;
  encodeValue = this.encode;
  decodeKey = decodeURIComponent;
  decodeValue = decodeURIComponent;
}

export function buildURLSearchParams(record: FormFields): HttpParams {
  const fields: Record<string, string> = {};
  for (const [name, value] of Object.entries(record)) {
    if (value === null || value === undefined) continue;
    fields[name] = value instanceof Date ? String(Math.floor(value.getTime() / 1000)) : String(value);
  }
  return new HttpParams({ fromObject: fields, encoder: new UrlParamCodec() });
}

/** A list of thousands is prepared over several tasks and sent as a blob, so that it does not hold the page up. */
export function formBody(form: HttpParams): Observable<string | Blob> {
  const isLarge = form.keys().some((name) => form.get(name)!.length > LARGE_FIELD);
  return isLarge ? from(toBlob(form)) : of(form.toString());
}

async function toBlob(form: HttpParams): Promise<Blob> {
  await sleep(0);
  const text = form.toString();
  const pieces: Blob[] = [];
  for (let at = 0; at < text.length; at += BLOB_PIECE) {
    await sleep(0);
    pieces.push(new Blob([text.slice(at, at + BLOB_PIECE)]));
  }
  return new Blob(pieces);
}
