import { Refusal } from './refusal';
import type { ServerKeys } from './server-keys';

export interface Envelope {
  status: { value: 'OK' | 'FAILED'; short_message: string; message: string };
  payload: unknown;
}

export const success = (payload: unknown): Envelope => ({
  status: { value: 'OK', short_message: '', message: '' },
  payload,
});

export const failure = ({ code, message, payload }: Refusal): Envelope => ({
  status: { value: 'FAILED', short_message: code, message },
  payload,
});

/** The signature covers the exact text without its own member, which is therefore written last. */
export function seal(envelope: Envelope, keys: ServerKeys): string {
  const text = JSON.stringify(envelope);
  return `${text.slice(0, -1)},"signature":"${keys.sign(text)}"}`;
}
