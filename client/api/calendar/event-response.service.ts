/*
 * Sends the signed-in user's answer to a calendar invitation and yields the server's payload
 * unread. It also passes on `EventInviteStatus`, so that callers can import the states together
 * with the service.
 */
import { EventInviteStatus } from '@base/protocol/states';
import { Injectable } from '@angular/core';
import type { CalendarEvent } from '@core/models/calendar/calendar-event';
import type { Json } from '@core/models/reading';
import { ApiError } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import type { Observable } from 'rxjs';
export { EventInviteStatus } from '@base/protocol/states';

/** The signed-in user's answers to invitations. */
@Injectable({ providedIn: 'root' })
export class EventResponseService extends BaseApiService {
  respond(status: EventInviteStatus, event: Pick<CalendarEvent, 'id'>): Observable<Json | ApiError> {
    // The user is taken from the session, so nobody can be answered for but the one signed in.
    const fields = { event_id: event.id, user_id: this.session.userInfo?.id, status };
    return this.call('/events/respond', fields, (p) => p);
  }
}
