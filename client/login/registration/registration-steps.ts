export enum RegistrationStepsEnum {
  EnterToken = 'enter-token',
  EnterEmail = 'enter-email',
  EnterUserDetails = 'enter-user-details',
  EnterPassword = 'enter-password',
  EnterNewPassword = 'enter-new-password',
  MergeAccounts = 'merge-accounts',
  AccountCreated = 'account-created',
}

export const DOMAIN_ERROR = 'dashboard.settings.company.error.emailDomain.notAllowed';
export const PASSWORD_ERROR = 'login.register.selfRegistration.passwordError';
export const DEFAULT_ERROR = 'login.register.selfRegistration.defaultError';

export const KEY_USED = 'login.register.mergeForm.merge.error.keyUsed';

/** Texts for the codes with which the server refuses an activation. */
export const ACTIVATION_ERRORS = {
  email_address_in_use: 'login.register.selfRegistration.emailError',
  userlimit_reached: 'login.register.selfRegistration.userLimitError',
  pw_requirements_not_fulfilled: PASSWORD_ERROR,
  emailaddress_domain_error: DOMAIN_ERROR,
  // The first step has found the key valid.
  invalid_token: KEY_USED,
  expired_token: KEY_USED,
};
