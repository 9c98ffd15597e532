import type { ApiError } from '@core/request/api-error';

/**
 * The text key for a failed call: by the server's code, else `otherwise`. Without an answer, nothing is said about the
 * input. In a page without HTTPS every call fails, since the browser checks no signature there.
 */
export function failureText(
  { status, shortMessage = '' }: ApiError,
  otherwise: string,
  byCode: Readonly<Record<string, string>> = {},
): string {
  if (!isSecureContext) return 'login.loginForm.error.insecurePage';
  if (!status) return 'login.serverUnreachable';
  return Object.hasOwn(byCode, shortMessage) ? byCode[shortMessage] : otherwise;
}
