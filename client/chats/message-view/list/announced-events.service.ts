import { inject, Injectable, type Signal, signal, type WritableSignal } from '@angular/core';
import { EventsService } from '@api/calendar/events.service';
import { CalendarEvent } from '@core/models/calendar/calendar-event';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ObjectChangeSocketService } from '@messaging/events/object-change-socket.service';
import { merge, type Subscription } from 'rxjs';

/** Null while it is not known. */
type Announced = CalendarEvent | 'deleted' | null;

interface Entry {
  event: WritableSignal<Announced>;
  request?: Subscription;
  /** It is asked for again when its line is next drawn. */
  isStale: boolean;
}

/** The calendar events that lines of chats announce. A line is drawn anew with every scrolling; its event is kept. */
@Injectable({ providedIn: 'root' })
export class AnnouncedEventsService {
  private readonly api = inject(EventsService);
  private readonly session = inject(TolvarinService);

  private readonly entries = new Map<string, Entry>();

  constructor() {
    const changes = inject(ObjectChangeSocketService);
    merge(
      changes.eventEdited$,
      changes.eventDeleted$,
      changes.eventInviteCreated$,
      changes.eventInviteDeleted$,
    ).subscribe(({ event }) => {
      const entry = this.entries.get(this.keyOf(event.id!));
      if (entry) this.load(event.id!, entry);
    });
    inject(SocketConnectionService).reconnect$.subscribe(() => {
      for (const entry of this.entries.values()) entry.isStale = true;
    });
  }

  get(id: number): Signal<Announced> {
    const entry = this.entries.get(this.keyOf(id)) ?? { event: signal<Announced>(null), isStale: true };
    this.entries.set(this.keyOf(id), entry);
    if (entry.isStale) this.load(id, entry);
    return entry.event;
  }

  private load(id: number, entry: Entry): void {
    entry.isStale = false;
    entry.request?.unsubscribe();
    entry.request = this.api.detail(id).subscribe((record) => {
      if (!(record instanceof ApiError)) entry.event.set(new CalendarEvent().deserialize(record));
      // Either the server reports no success, or the user has no such event. Any other failure says nothing.
      else if (record.status === 'OK' || record.shortMessage === 'no_permission') entry.event.set('deleted');
      else entry.isStale = true;
    });
  }

  private keyOf(id: number): string {
    return `${this.session.userInfo?.id}/${id}`;
  }
}
