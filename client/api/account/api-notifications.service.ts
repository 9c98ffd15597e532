/*
 * Reads, counts and deletes notifications on the server, one request for each call. Nothing is
 * kept here between calls, so after a deletion the caller has to fetch the list or the count
 * again.
 */
import { Injectable } from '@angular/core';
import { integerOr, listOf } from '@core/models/reading';
import { ServerNotification } from '@core/models/server/server-notification';
import { ApiError } from '@core/request/api-error';
import { BaseApiService, RetryStrategy } from '@core/request/base-api.service';
import type { Observable } from 'rxjs';
import { success } from '../success';

/** The items of the notification centre. */
@Injectable({ providedIn: 'root' })
export class ApiNotificationsService extends BaseApiService {
  get(limit = 20, offset = 0): Observable<ServerNotification[] | ApiError> {
    // Without arguments this asks for 20 items from offset 0.
    return this.call(
      '/notifications/get',
      { limit, offset },
      (p) => listOf(ServerNotification, p.notifications),
      { retry: RetryStrategy.RetryOnly },
    );
  }

  /** null when there are none. */
  count(): Observable<number | null | ApiError> {
    // A count that is missing or no integer also gives null, so callers have three cases to
    // handle: a number, null and an ApiError.
    return this.call('/notifications/count', {}, (p) => integerOr(p.count, null));
  }

  delete(notificationId: number): Observable<true | ApiError> {
    return this.call('/notifications/delete', { notification_id: notificationId }, success);
  }
}
