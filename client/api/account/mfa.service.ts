import { Injectable } from '@angular/core';
import { listOfValues, text, type Json } from '@core/models/reading';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import type { Observable } from 'rxjs';
import { success } from '../success';

/** What an authenticator app needs to make codes, and the codes for the day it is lost. */
export interface TotpDetails {
  secret: string;
  /** shown as a QR code */
  otpauthUri: string;
  recoveryCodes: string[];
}

/** Steps of the assistants for one-time codes. */
export enum TotpSetupStep {
  VerifyEmailPassword = 'verify-email-password',
  QrCodeVerificationCode = 'qr-code-verification-code',
  AuthenticatorCode = 'authenticator-code',
  RecoveryCodes = 'recovery-codes',
  FinishSetup = 'finish-setup',
  DeactivationVerifyPassword = 'deactivation-verify-password',
  DeactivationAuthToken = 'deactivation-auth-token',
  DeactivationRecoveryCode = 'deactivation-recovery-code',
  DeactivationSuccessful = 'deactivation-successful',
  ResetVerifyPassword = 'reset-verify-password',
  ResetAuthToken = 'reset-auth-token',
  ResetRecoveryCode = 'reset-recovery-code',
  VerifyAdminPassword = 'verify-admin-password',
  VerifyAdminAuthToken = 'verify-admin-auth-token',
  VerifyAdminRecoveryCode = 'verify-admin-Recovery-code',
}

const readDetails = ({ secret, otpauthUri, recoveryCodes }: Json): TotpDetails => ({
  secret: required(secret || null),
  otpauthUri: text(otpauthUri),
  recoveryCodes: listOfValues(recoveryCodes),
});

/** One-time codes as a second factor. The user authenticates with their password each time, without a session. */
@Injectable({ providedIn: 'root' })
export class MfaService extends BaseApiService {
  init(email: string, password: string): Observable<TotpDetails | ApiError> {
    return this.call('/totp/init', { email, password }, readDetails, { session: 'none' });
  }

  verify(email: string, password: string, token: string): Observable<true | ApiError> {
    return this.call('/totp/verify', { email, password, token }, success, { session: 'none' });
  }

  /** Takes a current code or a recovery code. */
  destroy(email: string, password: string, token: string, recoveryCode: string): Observable<true | ApiError> {
    const fields = { email, password, token: token || null, recoveryCode: recoveryCode || null };
    return this.call('/totp/destroy', fields, success, { session: 'none' });
  }

  /** Removes another user's codes; password and code are the administrator's own. */
  manageDestroy(
    userId: number,
    companyId: number,
    password: string,
    token: string,
    recoveryCode: string,
  ): Observable<true | ApiError> {
    const { deviceId, clientSecret } = this.session;
    const own = { device_id: deviceId, client_key: clientSecret }; // this path wants the device first
    const proof = { password, token: token || null, recoveryCode: recoveryCode || null };
    const fields = { ...own, user_id: userId, company_id: companyId, ...proof };
    return this.call('/manage/destroyTotp', fields, success, { session: 'none' });
  }
}
