/*
 * Turns each action on an account into one request and its answer into a typed value. Every method
 * hands a path, the form fields and a reader to the inherited call; the reader either builds the
 * result or refuses the answer, and a refusal reaches the subscriber as an ApiError value. Callers
 * therefore have to check for ApiError before they use a result. Plain changes share the reader
 * "success", while those that return the user share ownUser.
 */
import { Injectable } from '@angular/core';
import { UserStatus } from '@core/models/company/company';
import { Device } from '@core/models/people/device';
import type { SearchFilter } from '@core/models/people/user-search';
import type { SortingEnum } from '@core/models/sorting';
import { listOf, model, type Json } from '@core/models/reading';
import { User } from '@core/models/people/user';
import { UserSettings } from '@core/models/people/user-settings';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import { json } from '@core/request/form';
import { RetryStrategy } from '@core/request/retry-strategy';
import type { Observable } from 'rxjs';
import { holds, success } from '../success';

/** An organisation's accounts. */
export interface AccountFigures {
  /**
   * These names have to match the server's fields, because statistics passes the object on without
   * converting it.
   */
  count: number;
  active: number;
  connected: number;
}

/**
 * Shared by the calls that answer with a user. A missing user is refused, and so is one without an
 * id: an answer of { user: {} } ends as an ApiError instead of an empty User.
 */
const ownUser = (payload: Json) => {
  const user = required(model(User, payload.user));
  holds(user.id);
  return user;
};

/** The signed-in user's own account. */
@Injectable({ providedIn: 'root' })
export class AccountService extends BaseApiService {
  /** Null when there is none any more. */
  changeStatus(status: string): Observable<UserStatus | null | ApiError> {
    // The check of "success" comes first, so a status in an answer that does not confirm the
    // change is ignored. A confirmed answer with a null status gives null, not an error.
    return this.call(
      '/account/change_status',
      { status },
      (p) => holds(p.success) && model(UserStatus, p.status),
    );
  }

  changeEmail(email: string): Observable<true | ApiError> {
    return this.call('/account/change_email', { email }, success);
  }

  resendVerificationEmail(email: string): Observable<true | ApiError> {
    return this.call('/register/resend_validation_email', { email }, success);
  }

  /** Refused with "old_password_incorrect" for a wrong current password. */
  changePassword(newPassword: string, oldPassword: string): Observable<true | ApiError> {
    // The parameters take the new password first. Both are strings, so the compiler does not
    // notice when a caller swaps them.
    const fields = { new_password: newPassword, old_password: oldPassword };
    return this.call('/account/change_password', fields, success);
  }

  /** The server flips the setting itself. */
  toggleEmailNotification(): Observable<true | ApiError> {
    // Takes no argument, unlike the other toggles: sending it twice undoes the change, and the
    // caller learns only that it worked, not which state now holds.
    return this.call('/account/toggle_notifications', {}, success);
  }

  /**
   * Sets the given value, despite its name, so repeating the call with the same argument asks for
   * the same state. The toggles below that take a status work alike.
   */
  toggleOnlineStatus(status: boolean): Observable<true | ApiError> {
    return this.call('/account/toggle_online_status', { status }, success);
  }

  toggleDeviceNotifications(status: boolean): Observable<true | ApiError> {
    return this.call('/account/toggle_device_notifications', { status }, success);
  }

  toggleReadStatus(status: boolean): Observable<true | ApiError> {
    return this.call('/account/toggle_read_status', { status }, success);
  }

  toggleAllowsVoipCalls(status: boolean): Observable<true | ApiError> {
    return this.call('/account/toggle_allows_voip_calls', { status }, success);
  }

  toggleEnterIsNewline(status: boolean): Observable<true | ApiError> {
    return this.call('/account/toggle_enter_is_newline', { status }, success);
  }

  /**
   * The enum's value is sent as it is, for example 'lastfirst'. How names are shown and how they
   * are sorted are two separate settings.
   */
  setUserDisplay(order: SortingEnum): Observable<true | ApiError> {
    return this.call('/account/set_user_display', { user_display: order }, success);
  }

  setUserSorting(order: SortingEnum): Observable<true | ApiError> {
    return this.call('/account/set_user_sorting', { user_sorting: order }, success);
  }

  /**
   * The template type accepts the filter's plain text, such as 'contacts', as well as the enum
   * member.
   */
  setSearchFilter(
    companyId: number,
    name: `${SearchFilter}`,
    groupIds: number[],
  ): Observable<true | ApiError> {
    // The ids travel as JSON in a single field. An empty list is sent as '[]' and not left out, so
    // a filter can be emptied.
    const fields = { company_id: companyId, name, filter: json(groupIds) };
    return this.call('/account/set_search_filter', fields, success);
  }

  /** Refused with "data_too_large" for a picture that is. */
  storeProfileImage(imgBase64: string): Observable<User | ApiError> {
    // The picture is a long base64 text in an ordinary form field. This is the only call here with
    // its own settings for logging and retries.
    const options = { log: false, retry: RetryStrategy.ErrorMessageWithManualRetry };
    return this.call('/account/store_profile_image', { imgBase64 }, ownUser, options);
  }

  /**
   * Answers with the whole user, as storing a picture does, so the caller needs no further request
   * to see the result.
   */
  resetProfileImage(): Observable<User | ApiError> {
    return this.call('/account/reset_profile_image', {}, ownUser);
  }

  status(): Observable<UserSettings | ApiError> {
    return this.call('/account/settings', {}, (p) => required(model(UserSettings, p.settings)));
  }

  info(): Observable<User | ApiError> {
    return this.call('/users/me', { withkey: false }, ownUser);
  }

  /** Whose session this is; nobody's when the server does not know it. The running session plays no part. */
  ownerOf(deviceId: string, clientKey: string): Observable<User | ApiError> {
    // The two credentials go as ordinary fields. Without session 'none' the running session would
    // be sent too, and the answer could be about the wrong one.
    const fields = { client_key: clientKey, device_id: deviceId, withkey: false };
    return this.call('/users/me', fields, ownUser, { session: 'none' });
  }

  /**
   * With null the field company_id is left out, which asks for the figures of all organisations.
   */
  statistics(companyId: number | null): Observable<AccountFigures | ApiError> {
    return this.call('/manage/accounts', { company_id: companyId }, (p) => required(p.accounts));
  }

  getDevices(): Observable<Device[] | ApiError> {
    return this.call('/account/list_active_devices', {}, (p) => listOf(Device, p.devices));
  }

  removeDevice(deviceId: string): Observable<true | ApiError> {
    return this.call('/account/deactivate_device', { device_to_remove: deviceId }, success);
  }

  delete(): Observable<true | ApiError> {
    return this.call('/account/delete', {}, success);
  }
}
