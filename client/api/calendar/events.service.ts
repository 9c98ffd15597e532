/*
 * Loads, saves and deletes calendar events and decides what the user may do with them. Lists pass
 * through `shareInvites` and are then sorted; saving builds one set of fields and sends it to one
 * of two paths, depending on whether the event has an id. The questions about rights read the
 * store and yield streams, while those about invitations compare with the session's user and
 * answer at once. Those about invitations need events whose `invites` are filled in, as `list`
 * leaves them.
 */
import type { CalendarEventJson } from '@base/protocol/calendar';
import { Injectable, inject, signal } from '@angular/core';
import { Router } from '@angular/router';
import { CalendarEvent, CalendarEventType } from '@core/models/calendar/calendar-event';
import type { Permissions } from '@core/models/company/permissions';
import { integer, listOf, listOfValues, type Json, type Loose } from '@core/models/reading';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import { json } from '@core/request/form';
import { selectChannels } from '@core/store/chats';
import { selectCompanies } from '@core/store/companies';
import { Store } from '@ngrx/store';
import dayjs from 'dayjs';
import { map, of, type Observable } from 'rxjs';
import { EventInviteStatus } from './event-response.service';
import { done } from '../success';

/**
 * These words become part of the address in `navigateTo`, so they have to match the calendar's
 * routes.
 */
export type CalendarView = 'daily' | 'weekly' | 'monthly' | 'yearly';

const digit = (value: boolean): string => (value ? '1' : '0');

/** The server names those who are invited on the first date of a series, and may send bare ids on the others. */
function shareInvites(events: CalendarEvent[]): CalendarEvent[] {
  // Maps an event id to its first occurrence in the answer. All dates of a series have the same
  // id.
  const first = new Map<number | null, CalendarEvent>();
  for (const event of events) {
    const known = first.get(event.id);
    // The later dates get the very same array, not a copy, so a change made in place to one date's
    // invitations shows on all of them.
    if (known) event.invites = known.invites;
    else first.set(event.id, event);
  }
  return events;
}

/** Calendar events, and who may do what with them. */
@Injectable({ providedIn: 'root' })
export class EventsService extends BaseApiService {
  private readonly store = inject(Store);
  private readonly routes = inject(Router);

  /** The event that the user has asked to see, until its day shows it. */
  readonly soughtId = signal<number | null>(null);

  /** From one time to another, in unix seconds; the earliest first. */
  list(start: number, end: number): Observable<CalendarEvent[] | ApiError> {
    // Sharing comes before sorting because it relies on the server's order, in which the date with
    // the names comes first. A missing payload gives an empty list.
    const read = (p: Json) =>
      shareInvites(listOf(CalendarEvent, p?.events)).sort((one, other) => one.start - other.start);
    return this.call('/events/list', { start, end }, read, { emptyPayload: true });
  }

  /** The event's record as the server sends it. */
  detail(ids: number | readonly number[]): Observable<Loose<CalendarEventJson> | ApiError> {
    // Yields the first record of the answer, also when several ids are asked for; an answer
    // without events becomes an `ApiError`.
    return this.call('/events/details', { event_ids: json(ids) }, (p) => done(p) && required(p.events?.[0]));
  }

  /** Creates or changes an event and yields its id. */
  save(event: CalendarEvent): Observable<number | ApiError> {
    // Both paths send these fields. Empty texts and a `repeatEnd` of 0 become null.
    const fields = {
      start: event.start,
      end: event.end,
      name: event.name,
      location: event.location || null,
      description: event.description || null,
      type: event.type,
      type_id: event.typeId,
      // An organisation's event stays with it, whichever is active.
      company_id: (this.isEventTypeCompany(event.type) ? event.typeId : null) ?? this.session.company?.id,
      allday: digit(event.allDay),
      // The two paths write this flag differently.
      no_notification: event.id ? digit(event.noNotifications) : event.noNotifications,
      repeat: event.repeat,
      repeat_end: event.repeatEnd || null,
      invite_user_ids: json(event.inviteUserIds),
      invite_channel_ids: json(event.inviteChannelIds),
      created_dst: event.daylightSaving,
    };
    // An id that arrives as text is read as a number, '12' as 12. Without one the event does not
    // count as saved, even if the server answered.
    const savedId = (p: Json) => required(integer(p.event?.id));
    if (!event.id) return this.call('/events/create', fields, savedId);
    const { clientSecret, deviceId } = this.session;
    // This path wants the event's id between the session's fields.
    const head = { client_key: clientSecret, event_id: event.id, device_id: deviceId };
    // The session's fields are already in `head`, so `call` is told to add none. `head` is spread
    // first to keep its fields in front.
    return this.call('/events/edit', { ...head, ...fields }, savedId, { session: 'none' });
  }

  delete(ids: readonly number[]): Observable<true | ApiError> {
    return this.call('/events/delete', { event_ids: json(ids) }, done);
  }

  invite(userIds: readonly number[], eventId: number): Observable<true | ApiError> {
    const fields = { user_ids: json(userIds), event_id: eventId };
    return this.call('/events/invite', fields, done, { emptyPayload: true });
  }

  listChannelsHavingEvents(): Observable<Json[] | ApiError> {
    const fields = { company_id: this.session.company?.id };
    return this.call('/events/list_channels_having_events', fields, (p) => required<Json[]>(p.channels));
  }

  listAvailableCalendars(): Observable<Json[] | ApiError> {
    // The payload may be missing altogether, and then the list is empty.
    const read = (p: Json) => listOfValues<Json>(p?.available_calendars);
    // Whoever knows a calendar's address may read it.
    const log = ['url', 'url_generic', 'url_apple'];
    return this.call('/events/list_available_calendars', {}, read, { emptyPayload: true, log });
  }

  /**
   * The order of the checks is the order of the result. The right to channel events counts only if
   * there is a channel to hold them.
   */
  getAvailableEventTypes(permissions: Permissions, hasChannels: boolean): CalendarEventType[] {
    const types = [];
    if (permissions.createPersonalEvents) types.push(CalendarEventType.Personal);
    if (permissions.createChannelEvents && hasChannels) types.push(CalendarEventType.Channel);
    if (permissions.createCompanyEvents) types.push(CalendarEventType.Company);
    return types;
  }

  /** This follows the user's rights in the event's organisation or channels, whichever organisation is active. */
  userCanEditEvent({ type, typeId, inviteChannelIds }: CalendarEvent): Observable<boolean> {
    // The event's `typeId` is the id of its organisation here. The stream stays open and answers
    // anew when the companies in the store change.
    if (this.isEventTypeCompany(type))
      return this.store
        .select(selectCompanies)
        .pipe(
          map((companies) =>
            companies.some(({ id, permissions }) => id === typeId && permissions.createCompanyEvents),
          ),
        );
    // Neither personal events nor channel events without channels can be edited by these rules;
    // the stream then yields false once and completes.
    if (!this.isEventTypeChannel(type) || !inviteChannelIds?.length) return of(false);
    // One invited channel that the user manages is enough: with 5 and 6 invited and only 6
    // managed, the answer is true.
    return this.store
      .select(selectChannels)
      .pipe(
        map((channels) =>
          channels.some(({ id, membership }) => inviteChannelIds.includes(id) && membership.mayManage),
        ),
      );
  }

  /** Whether the user may still accept or decline. */
  userHasResponseOptions(event: CalendarEvent): boolean {
    return this.isInvitedAndResponded(event, EventInviteStatus.Open);
  }

  /**
   * An accepted invitation can still be declined. While it is open, `userHasResponseOptions` is
   * the one that answers true.
   */
  canDecline(event: CalendarEvent): boolean {
    return this.isInvitedAndResponded(event, EventInviteStatus.Accepted);
  }

  /**
   * True only for personal events in which the user's own invitation has exactly this status; a
   * user who is not invited gets false.
   */
  isInvitedAndResponded({ type, invites }: CalendarEvent, status: EventInviteStatus): boolean {
    const ownId = this.session.userInfo?.id;
    // An invitation may hold a user object or a bare id, possibly as text, which `Number` makes
    // comparable. As `typeof null` is 'object' too, the id is read with `?.`.
    const own = invites?.find(({ user }) => (typeof user === 'object' ? user?.id : Number(user)) === ownId);
    return this.isEventTypePersonal(type) && own?.status === status;
  }

  isEventTypePersonal(type: CalendarEventType): boolean {
    return this.isEventType(type, CalendarEventType.Personal);
  }

  isEventTypeChannel(type: CalendarEventType): boolean {
    return this.isEventType(type, CalendarEventType.Channel);
  }

  isEventTypeCompany(type: CalendarEventType): boolean {
    return this.isEventType(type, CalendarEventType.Company);
  }

  isEventType(type: CalendarEventType, other: CalendarEventType): boolean {
    return type === other;
  }

  /**
   * The day is formatted in the browser's local time. The promise yields false if the router does
   * not carry out the navigation.
   */
  navigateTo(view: CalendarView, date: Date): Promise<boolean> {
    return this.routes.navigateByUrl(`/calendar/${view}/${dayjs(date).format('YYYY-MM-DD')}`);
  }
}
