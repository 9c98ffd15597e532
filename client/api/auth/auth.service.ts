/*
 * Sends the requests around signing in and out: password and OAuth login, checks of a client key,
 * password resets, and login requests without a password. `authLogin` takes the whole answer from
 * `doRequest` and has `readLogin` judge it, so that a refusal becomes a result; the other requests
 * go through `call` with a reader that picks the wanted part of the payload. OAuth takes two
 * steps: `getOAuthLogin` yields the provider's address, and `getClientKeyFromOAuth` later trades
 * the returned state and code for a key. No method here writes to the session, so a caller who
 * receives a key has to store it.
 */
import { Injectable } from '@angular/core';
import { type PasswordRestrictions, readPasswordRestrictions } from '@core/models/company/company';
import {
  AuthRequestResponse,
  DeviceAuthRequest,
  type AuthRequestType,
} from '@core/models/people/device-auth';
import { Notice } from '@core/models/server/notice';
import { flag, listOf, model } from '@core/models/reading';
import { ServerConfig, type LoginType } from '@core/models/server/server-config';
import { User } from '@core/models/people/user';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService, type ServerAnswer } from '@core/request/base-api.service';
import { map, of, type Observable } from 'rxjs';
import { done, success } from '../success';

/**
 * The one refusal that `readLogin` turns into `validated: false`.
 */
const EMAIL_NOT_VALIDATED = 'email_not_validated';

export interface LoginResult {
  /** null when the server refused; `shortMessage` then says why */
  clientKey: string | null;
  /**
   * Null whenever `clientKey` is null, as the user is read only beside a key.
   */
  userInfo: User | null;
  /** false: the account's e-mail address is not yet confirmed */
  validated: boolean;
  /**
   * Copied from the answer's status after a success too, so `clientKey` is the field that tells
   * whether the login worked.
   */
  shortMessage?: string;
}

/**
 * Has no nullable fields, unlike `LoginResult`: the reader requires both, and an answer that lacks
 * either ends as an `ApiError`.
 */
export interface OAuthLoginResult {
  clientKey: string;
  userInfo: User;
}

/** What happens before a session, and at its start and end. */
@Injectable({ providedIn: 'root' })
export class AuthService extends BaseApiService {
  /** A refusal is a result here, told apart by its `shortMessage`; an `ApiError` means that no answer came. */
  authLogin(
    email: string,
    password: string,
    token?: string,
    recoveryCode?: string,
  ): Observable<LoginResult | ApiError> {
    // A token or recovery code left blank is sent as null, not as an empty string.
    const form = {
      email,
      password,
      device_id: this.session.deviceId,
      app_name: this.session.appName,
      encrypted: true,
      callable: true,
      key_transfer_support: false,
      token: token || null,
      recoveryCode: recoveryCode || null,
    };
    // `doRequest` is used instead of `call` because the reason for a refusal stands in the status,
    // beside the payload. An answer that is a bare string has neither, so it counts as a failure.
    return this.doRequest(this.session.baseUrl, '/auth/login', form).pipe(
      map((answer) => (typeof answer === 'string' ? new ApiError() : readLogin(answer))),
    );
  }

  /** The address of the identity provider's login page. */
  getOAuthLogin(email: string, domain: string | null): Observable<string | ApiError> {
    const fields = { app_name: this.session.appName, email, domain };
    return this.call('/auth/login', fields, (p) => required<string>(p.oauth_url), { session: 'device' });
  }

  /** The clock of the session's server, or of another one. */
  getTime(baseUrl = this.session.baseUrl): Observable<number | ApiError> {
    // The default for `baseUrl` is worked out at each call, so it follows the session when that
    // moves to another server.
    return this.call('/auth/time', {}, (p) => required<number>(p.time), { session: 'none', baseUrl });
  }

  getClientKeyFromOAuth(
    state: string,
    code: string,
    domain: string | null,
  ): Observable<OAuthLoginResult | ApiError> {
    const read = (p: any) => ({
      clientKey: required<string>(p.client_key),
      userInfo: required(model(User, p.userinfo)),
    });
    return this.call('/auth/oauth', { state, code, domain }, read, { session: 'device' });
  }

  /** Whether the session's client key still holds. */
  authCheck(keyTransferSupport = false): Observable<boolean | ApiError> {
    // Without a server there is nobody to ask, so the answer is false at once and no request goes
    // out.
    if (!this.session.baseUrl) return of(false);
    const fields = {
      app_name: this.session.appName,
      encrypted: true,
      callable: true,
      key_transfer_support: keyTransferSupport,
    };
    // `required` runs before `flag`, so an answer without `success` becomes an `ApiError` and is
    // not mistaken for a key that no longer holds.
    return this.call('/auth/check', fields, (p) => flag(required(p.success)));
  }

  /** The ways in which this address may sign in. */
  method(email: string, domain: string | null): Observable<LoginType[] | ApiError> {
    const fields = { app_name: this.session.appName, email, domain };
    return this.call('/auth/method', fields, (p) => required<LoginType[]>(p.methods), { session: 'device' });
  }

  resetPassword(email: string): Observable<true | ApiError> {
    return this.call('/auth/reset_password', { email }, success, { session: 'none' });
  }

  /** With the token of a reset link. */
  changePassword(token: string, password: string, repeated: string): Observable<true | ApiError> {
    const fields = { token, password, password_repeat: repeated };
    return this.call('/auth/change_password', fields, success, { session: 'none' });
  }

  logout(deviceId: string, clientKey: string): Observable<true | ApiError> {
    // Device and key come from the caller and not from the session, so the request still names the
    // right login if the session has changed in the meantime.
    const fields = { device_id: deviceId, client_key: clientKey };
    return this.call('/auth/logout', fields, done, { session: 'none', emptyPayload: true });
  }

  notices(appName: string): Observable<Notice[] | ApiError> {
    // Missing notices give an empty list, not an error.
    const read = (p: any) => listOf(Notice, p.notices);
    return this.call('/auth/notices', { app_name: appName }, read, { session: 'none' });
  }

  getServerConfig(): Observable<ServerConfig | ApiError> {
    // There is no fallback configuration: an answer without `config` becomes an `ApiError`.
    const read = (p: any) => required(model(ServerConfig, p.config));
    return this.call('/auth/get_server_config', {}, read, { session: 'none' });
  }

  getPasswordRestrictions(token: string, email: string): Observable<PasswordRestrictions | ApiError> {
    const read = (p: any) => required(readPasswordRestrictions(p.password_restrictions));
    return this.call('/auth/get_password_restrictions', { token, email }, read, { session: 'none' });
  }

  /** Asks to be let in without password. */
  request(
    deviceId: string,
    appName: string,
    authType: AuthRequestType,
    email: string | null,
    devicePublicKey: string | null,
  ): Observable<AuthRequestResponse | ApiError> {
    const fields = { device_id: deviceId, app_name: appName, auth_type: authType, email, devicePublicKey };
    const read = (p: any) => new AuthRequestResponse().deserialize(p);
    return this.call('/auth/request', fields, read, { session: 'none' });
  }

  /** Lets the device behind a request in, or not. The page of a mailed link does so without a session. */
  verify(
    authSecret: string,
    action: 'accept' | 'deny',
    encCommunicationKey?: string | null,
    publicKey?: string | null,
  ): Observable<true | ApiError> {
    const fields = { auth_secret: authSecret, action, encCommunicationKey, publicKey };
    // A signed-in device sends its full session along. The choice is made anew at each call, by
    // whether the session holds a client secret at that moment.
    return this.call('/auth/verify', fields, success, {
      session: this.session.clientSecret ? 'full' : 'none',
    });
  }

  /** Withdraws this device's request. */
  cancel(deviceId = this.session.deviceId): Observable<true | ApiError> {
    return this.call('/auth/cancel_auth_request', { device_id: deviceId }, done, {
      session: 'none',
      emptyPayload: true,
    });
  }

  getDeviceByAuthSecret(authSecret: string): Observable<DeviceAuthRequest | ApiError> {
    // `done` judges the payload first, and the device is read from that same payload only if it
    // passes.
    return this.call(
      '/auth/get_device_by_auth_secret',
      { auth_secret: authSecret },
      (p) => done(p) && new DeviceAuthRequest().deserialize(p),
    );
  }
}

/**
 * Without a key, the short message 'email_not_validated' gives `validated: false`, while any other
 * refusal, such as a wrong password, leaves it true. With a key it is true whatever the status
 * says.
 */
function readLogin({ status, payload }: ServerAnswer): LoginResult {
  // The payload may be missing after a refusal, and an empty key counts as none, so later checks
  // need to compare with null only.
  const clientKey: string | null = payload?.client_key || null;
  return {
    clientKey,
    userInfo: clientKey ? model(User, payload.userinfo) : null,
    validated: clientKey !== null || status?.short_message !== EMAIL_NOT_VALIDATED,
    shortMessage: status?.short_message,
  };
}
