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
