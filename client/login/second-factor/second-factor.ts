export const TOTP_LENGTH = 6;

/** A code of the authenticator app, or a recovery code. */
export interface SecondFactor {
  token?: string;
  recoveryCode?: string;
}
