/*
 * Holds the events of one range of days as signals and fetches them again whenever a push notice,
 * a deleted channel or a reconnect suggests that they are out of date. Each trigger leads to the
 * same full request for the last range, so no notice is merged into the list. Until a first range
 * has been given, triggers do nothing.
 */
import { DestroyRef, inject, Injectable, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { EventsService } from '@api/calendar/events.service';
import type { CalendarEvent } from '@core/models/calendar/calendar-event';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { ChannelSocketService } from '@messaging/events/channel-socket.service';
import { ObjectChangeSocketService } from '@messaging/events/object-change-socket.service';
import { merge, type Subscription } from 'rxjs';
import type { DayRange } from '../calendar-dates';

/** The events of the days that the page shows, unfiltered and kept up to date. */
@Injectable()
export class LoadedEventsService {
  private readonly api = inject(EventsService);

  readonly events = signal<readonly CalendarEvent[]>([]);
  readonly isLoading = signal(false);
  /** The events of earlier loads stay meanwhile. */
  readonly hasFailed = signal(false);
  private range?: DayRange;
  private request?: Subscription;

  constructor() {
    const changes = inject(ObjectChangeSocketService);
    merge(
      changes.eventCreated$,
      changes.eventEdited$,
      changes.eventDeleted$,
      changes.eventInviteCreated$,
      changes.eventInviteDeleted$,
      changes.responseToEventInvite$,
      // The events of a channel go with it.
      inject(ChannelSocketService).channelDeleted$,
      inject(SocketConnectionService).reconnect$,
    )
      .pipe(takeUntilDestroyed())
      .subscribe(() => this.load());
    inject(DestroyRef).onDestroy(() => {
      // Without a range a late load(), such as one after a deletion that outlived the page,
      // returns at once and starts no new request.
      this.range = undefined;
      this.request?.unsubscribe();
    });
  }

  /** Without a range, the last one again. */
  load(range = this.range): void {
    if (!range) return;
    this.range = range;
    // Drops the answer still awaited, so that a slow reply for an earlier range cannot overwrite a
    // newer one.
    this.request?.unsubscribe();
    this.isLoading.set(true);
    // Both limits are in whole seconds. With a last day of 5 March the upper one is 23:59:59 that
    // day, so its evening events are included.
    this.request = this.api.list(range.first.unix(), range.last.endOf('day').unix()).subscribe((events) => {
      this.isLoading.set(false);
      this.hasFailed.set(events instanceof ApiError);
      if (!(events instanceof ApiError)) this.events.set(events);
    });
  }
}
