import { keepIn } from '@core/storage/keep-in';

/** Texts under "login.loginForm.error." for what the server answers to a login. Any other refusal is a wrong password. */
const ERRORS: Readonly<Record<string, string>> = {
  no_valid_company_memberships: 'expiredMembership',
  app_auth_not_ok: 'clientIpAddressRestricted',
  account_locked: 'account_locked',
  totp_enforced_but_not_setup: 'secondFactor',
  totp_token_required: 'secondFactor',
};

export function loginErrorOf(code: string | undefined, isShellApp: boolean): string {
  if (code === 'invalid_device_type')
    return isShellApp ? 'desktopClientAccessRestricted' : 'webClientAccessRestricted';
  return (code && ERRORS[code]) || 'loginError';
}

const SESSION_ENDED = 'sessionEnded';

/** For the login page that follows the reload: nobody logged out here, the server ended the session. */
export function rememberEndedSession(): void {
  keepIn(sessionStorage, SESSION_ENDED, 'true');
}

/** What there is to say when the login page opens, once. */
export function takeFirstError(): string {
  const isEnded = sessionStorage.getItem(SESSION_ENDED) !== null;
  sessionStorage.removeItem(SESSION_ENDED);
  return isEnded ? SESSION_ENDED : '';
}
