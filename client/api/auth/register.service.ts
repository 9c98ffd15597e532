import { Injectable } from '@angular/core';
import { Company } from '@core/models/company/company';
import { model, type Json } from '@core/models/reading';
import { Role } from '@core/models/company/role';
import { User } from '@core/models/people/user';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService, type FormValue } from '@core/request/base-api.service';
import { map, of, switchMap, type Observable } from 'rxjs';
import { done, success } from '../success';

/** What the value that somebody registers with turned out to be. */
export enum RegisterTokenType {
  /** of an invitation link, for any new account */
  RegistrationToken = 'registration-token',
  /** of one invited account */
  ActivationToken = 'activation-token',
}

export interface RegisterTokenInfo {
  type: RegisterTokenType;
  token: string;
  company: Company | null;
  /** the account that an activation key opens */
  invitedUser?: User;
  /** role and issuer of a registration token */
  role?: Role;
  inviter?: User;
}

/** The server tells both kinds of value by their length alone. */
export const TOKEN_LENGTH = 10;
export const KEY_LENGTH = 29;

const REFUSED_REPETITION = ['email_address_in_use', 'invalid_token', 'expired_token'];

function tokenOrKey(value: string): Record<'token' | 'key', string | null> {
  const trimmed = value.trim();
  return {
    token: trimmed.length === TOKEN_LENGTH ? trimmed : null,
    key: trimmed.length === KEY_LENGTH ? trimmed : null,
  };
}

/** Activation of accounts and memberships. Most of it happens without a session. */
@Injectable({ providedIn: 'root' })
export class RegisterService extends BaseApiService {
  /** Invitations and reset links that were sent without an answer, so the server may have taken them. */
  private readonly unanswered = new Set<string>();

  /** Checks a password without starting a session. */
  auth(email: string, password: string): Observable<User | ApiError> {
    return this.outside('/register/auth', { email, password }, (p) =>
      required(model(User, p.user?.userinfo)),
    );
  }

  getTokenInfo(value: string): Observable<RegisterTokenInfo | ApiError> {
    const { token, key } = tokenOrKey(value);
    if (key) return this.outside('/register/check', { key }, (p) => readTokenInfo(p, key));
    if (token)
      return this.outside('/register/check_register_token', { token }, (p) => readTokenInfo(p, token));
    return of(new ApiError());
  }

  isEmailValid(email: string): Observable<boolean | ApiError> {
    return this.outside('/register/check_email', { email }, (p) => !p.status);
  }

  /** A new account, by an invitation link. */
  activateLink(
    token: string,
    email: string,
    firstName: string,
    lastName: string,
    password: string,
    repeated: string,
  ): Observable<true | ApiError> {
    const person = { first_name: firstName.normalize(), last_name: lastName.normalize(), email };
    const fields = { token, ...person, password, password_repeat: repeated };
    return this.confirm(token, this.outside('/register/activate', fields, success), email, password);
  }

  /** An invited account. */
  activate(
    value: string,
    userId: number | null,
    email: string,
    password: string,
    repeated: string,
  ): Observable<true | ApiError> {
    const login = { email, password, password_repeat: repeated };
    const fields = { ...tokenOrKey(value), ...login, ...this.member(userId) };
    const answer$ = this.outside('/register/activate', fields, success);
    return userId === null ? this.confirm(value, answer$, email, password) : answer$;
  }

  /** A further organisation for the signed-in user. */
  activateMembership(value: string, userId: number): Observable<true | ApiError> {
    return this.outside('/register/activate', { ...tokenOrKey(value), ...this.member(userId) }, success);
  }

  /**
   * For requests that give an account its password by an invitation or a reset link. When the answer got lost, they are
   * sent again, and the server refuses what it has done already: then the password itself tells how it went. The first
   * refusal is believed, as an account may have had this password before.
   */
  confirm(
    invitation: string,
    answer$: Observable<true | ApiError>,
    email: string,
    password: string,
  ): Observable<true | ApiError> {
    return answer$.pipe(
      switchMap((answer) => {
        if (answer === true) return of(answer);
        if (answer.isUnanswered) this.unanswered.add(invitation);
        if (!this.unanswered.has(invitation) || !REFUSED_REPETITION.includes(answer.shortMessage ?? ''))
          return of(answer);
        return this.auth(email, password).pipe(
          map((owner) => owner instanceof User || (owner.isUnanswered ? owner : answer)),
        );
      }),
    );
  }

  resendValidationMail(email: string): Observable<true | ApiError> {
    return this.call('/register/resend_validation_email', { email }, done, {
      session: 'none',
      emptyPayload: true,
    });
  }

  private outside<T>(path: string, fields: Record<string, FormValue>, read: (payload: Json) => T) {
    return this.call(path, fields, read, { session: 'none' });
  }

  private member(userId: number | null): Record<string, FormValue> {
    return { user_id: userId, device_id: this.session.deviceId, client_key: this.session.clientSecret };
  }
}

function readTokenInfo({ account, token: issued }: Json, token: string): RegisterTokenInfo {
  if (account)
    return {
      type: RegisterTokenType.ActivationToken,
      token,
      company: model(Company, account.company?.[0]),
      invitedUser: new User().deserialize(account.user),
    };
  const { company, role, user } = required<Json>(issued);
  return {
    type: RegisterTokenType.RegistrationToken,
    token,
    company: new Company().deserialize(company),
    role: new Role().deserialize(role),
    inviter: new User().deserialize(user),
  };
}
