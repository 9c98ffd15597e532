import type { ApiError } from '@core/request/api-error';

/** The text key for a failed call: by the server's code, else `otherwise`. A server that was not heard blames no input. */
export function failureText(
  { status, shortMessage = '' }: ApiError,
  otherwise: string,
  byCode: Readonly<Record<string, string>> = {},
): string {
  if (!status) return 'login.serverUnreachable';
  return Object.hasOwn(byCode, shortMessage) ? byCode[shortMessage] : otherwise;
}
