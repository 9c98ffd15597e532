import type { ApiError } from '@core/request/api-error';
import { keepIn } from '@core/storage/keep-in';

/** Texts under "login.loginForm.error." for what the server answers to a login. Any other refusal is a wrong password. */
const ERRORS: Readonly<Record<string, string>> = {
  no_valid_company_memberships: 'expiredMembership',
  app_auth_not_ok: 'clientIpAddressRestricted',
  account_locked: 'account_locked',
};

export function loginErrorOf(code: string | undefined, isShellApp: boolean): string {
  if (code === 'invalid_device_type')
    return isShellApp ? 'desktopClientAccessRestricted' : 'webClientAccessRestricted';
  return (code && ERRORS[code]) || 'loginError';
}

export function oAuthErrorOf({ status, shortMessage }: ApiError): string {
  if (!status) return 'noConnection';
  return shortMessage === 'app_auth_not_ok' ? 'clientIpAddressRestricted' : 'oAuthError';
}

/** The translation key of an error. Those of the second factor are shared with the settings. */
export function errorTextOf(error: string): string {
  if (error.startsWith('totp_')) return `dashboard.security.totp.setup.error.login.${error}`;
  return error && `login.loginForm.error.${error}`;
}

const FIRST_ERROR = 'firstLoginError';

/** For the login page that follows the reload: nobody logged out here, the server ended the session. */
export function rememberError(error: 'sessionEnded' | 'expiredMembership'): void {
  keepIn(sessionStorage, FIRST_ERROR, error);
}

/** What there is to say when the login page opens, once. */
export function takeFirstError(): string {
  const error = sessionStorage.getItem(FIRST_ERROR);
  sessionStorage.removeItem(FIRST_ERROR);
  return error ?? '';
}
