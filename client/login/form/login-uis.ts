/** The steps of the login form. */
export enum LoginUIs {
  Start,
  LoginMethodChoice,
  EmailLogin,
  DeviceLogin,
  TotpSetup,
  TotpLogin,
}
