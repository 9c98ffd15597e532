import { DestroyRef, inject, Injectable, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { EventsService } from '@api/calendar/events.service';
import type { CalendarEvent } from '@core/models/calendar/calendar-event';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ChannelSocketService } from '@messaging/events/channel-socket.service';
import { ObjectChangeSocketService } from '@messaging/events/object-change-socket.service';
import type { EventNotice } from '@messaging/events/object-changes';
import { merge, type Subscription } from 'rxjs';
import type { DayRange } from '../calendar-dates';
import { applyNotice } from './event-notices';

/** The events of the days that the page shows, unfiltered and kept up to date. */
@Injectable()
export class LoadedEventsService {
  private readonly api = inject(EventsService);
  private readonly session = inject(TolvarinService);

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
    )
      .pipe(takeUntilDestroyed())
      .subscribe((notice) => this.onNotice(notice));
    // The events of a channel go with it.
    merge(inject(SocketConnectionService).reconnect$, inject(ChannelSocketService).channelDeleted$)
      .pipe(takeUntilDestroyed())
      .subscribe(() => this.load());
    inject(DestroyRef).onDestroy(() => {
      this.range = undefined;
      this.request?.unsubscribe();
    });
  }

  /** Without a range, the last one again. */
  load(range = this.range): void {
    if (!range) return;
    this.range = range;
    this.request?.unsubscribe();
    this.isLoading.set(true);
    this.request = this.api.list(range.first.unix(), range.last.endOf('day').unix()).subscribe((events) => {
      this.isLoading.set(false);
      this.hasFailed.set(events instanceof ApiError);
      if (!(events instanceof ApiError)) this.events.set(events);
    });
  }

  private onNotice(notice: EventNotice): void {
    const events = applyNotice(this.events(), notice, this.session.userInfo?.id);
    if (events) this.events.set(events);
    // The answer that is under way may be older than the notice.
    if (!events || this.isLoading()) this.load();
  }
}
