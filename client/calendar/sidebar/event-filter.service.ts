/*
 * Decides which events are visible, from ticks that are stored across sessions and from the
 * channels and organisations on offer. Each change of a tick produces a new criteria object, which
 * is written to storage and re-evaluates whatever reads it. The channel list comes from the server
 * and is fetched again on a switch of organisation, after event changes and on retry. Views ask
 * shows() for each event; it combines the ticks, the lists and the event the user came for.
 */
import { computed, inject, Injectable, linkedSignal, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { EventsService } from '@api/calendar/events.service';
import { type CalendarEvent, CalendarEventType } from '@core/models/calendar/calendar-event';
import { MarketplaceToolsEnum } from '@base/protocol/companies';
import { integerOr, text } from '@core/models/reading';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import type { EventFilterCriteria } from '@core/session/ui-settings';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';
import { selectActiveCompanyId, selectCompanies } from '@core/store/companies';
import { ObjectChangeSocketService } from '@messaging/events/object-change-socket.service';
import { Store } from '@ngrx/store';
import { debounceTime, merge, Subject, switchMap, tap } from 'rxjs';

export type FilterGroup = 'channels' | 'companies';

export interface FilterEntry {
  id: number;
  name: string;
}

/**
 * In milliseconds. Notices at 0, 100 and 200 lead to a single request at 450, as each one restarts
 * the wait.
 */
const REBUILD_DELAY = 250;
const byId = (one: FilterEntry, other: FilterEntry) => one.id - other.id;

/** The user's choice of calendars, which outlasts restarts, and what there is to choose from. */
@Injectable()
export class EventFilterService {
  private readonly api = inject(EventsService);
  private readonly store = inject(Store);

  @persistedField(StorageKey.EventFilter) private accessor storageFilter: EventFilterCriteria | null = null;
  /**
   * Stored values override the defaults, and spreading null adds nothing. This initialiser reads
   * storageFilter, which therefore has to be declared before it.
   */
  readonly filterCriteria = signal<EventFilterCriteria>({
    privateEvents: true,
    channels: {},
    companies: {},
    ...this.storageFilter,
  });
  /** The event that the user came for is shown even if its channel is unticked, until they change a tick. */
  private readonly askedId = linkedSignal<[number | null, EventFilterCriteria], number | null>({
    source: () => [this.api.soughtId(), this.filterCriteria()],
    // Once soughtId is back to null, the last id is kept for as long as the criteria are the same
    // object. Sought 12, then null: still 12. After the next tick the object differs and the
    // result is null.
    computation: ([id, criteria], previous) =>
      id ?? (previous?.source[1] === criteria ? previous.value : null),
  });
  /** Of the active organisation. */
  readonly channelsHavingEvents = signal<FilterEntry[]>([]);
  readonly hasFailed = signal(false);
  readonly retry$ = new Subject<void>();
  private readonly companies = this.store.selectSignal(selectCompanies);
  private readonly activeCompanyId = this.store.selectSignal(selectActiveCompanyId);
  /**
   * filter() returns a new array, so sorting it leaves the one in the store untouched.
   */
  readonly availableCompanies = computed<FilterEntry[]>(() =>
    this.companies()
      .filter((company) => company.hasMarketplaceTool(MarketplaceToolsEnum.Calendar))
      .sort(byId),
  );

  constructor() {
    const changes = inject(ObjectChangeSocketService);
    const changed$ = merge(
      changes.eventCreated$,
      changes.eventEdited$,
      changes.eventDeleted$,
      changes.eventInviteCreated$,
      changes.eventInviteDeleted$,
      inject(SocketConnectionService).reconnect$,
    ).pipe(debounceTime(REBUILD_DELAY));
    // Emits the current organisation on subscription too, which starts the first request. The list
    // is emptied at once so that the former organisation's channels are not offered meanwhile.
    const switched$ = this.store
      .select(selectActiveCompanyId)
      .pipe(tap(() => this.channelsHavingEvents.set([])));
    // Switches and retries skip the delay. switchMap drops an unfinished request, so an answer for
    // the former organisation cannot fill the list of the new one.
    merge(switched$, changed$, this.retry$)
      .pipe(
        switchMap(() => this.api.listChannelsHavingEvents()),
        takeUntilDestroyed(),
      )
      .subscribe((channels) => {
        this.hasFailed.set(channels instanceof ApiError);
        // The previous list stays in place after a failure.
        if (channels instanceof ApiError) return;
        this.channelsHavingEvents.set(
          channels.map(({ id, name }) => ({ id: integerOr(id, 0), name: text(name) })).sort(byId),
        );
      });
  }

  isChecked(group: FilterGroup, id: number): boolean {
    // Only an explicit false hides. With { 4: false } stored, channel 4 is off and channel 9,
    // never touched, is on, so new channels start out visible.
    return this.filterCriteria()[group][id] !== false;
  }

  check(group: FilterGroup, entries: readonly FilterEntry[], isChecked: boolean): void {
    // Ids outside the given entries keep their state: unticking 4 and 9 over { 4: true, 5: false }
    // gives false for 4, 5 and 9.
    const changed = Object.fromEntries(entries.map(({ id }) => [id, isChecked]));
    this.change({ [group]: { ...this.filterCriteria()[group], ...changed } });
  }

  change(changes: Partial<EventFilterCriteria>): void {
    // The merge is shallow, so a caller has to pass a group with all its entries, as check() does;
    // those left out would be lost.
    this.filterCriteria.update((criteria) => ({ ...criteria, ...changes }));
    this.storageFilter = this.filterCriteria();
  }

  /** Channels count in the active organisation only; events of organisations come from all of them. */
  shows({ id, type, typeId, channelInvites }: CalendarEvent): boolean {
    switch (type) {
      case CalendarEventType.Personal:
        return this.filterCriteria().privateEvents;
      case CalendarEventType.Channel: {
        const channels = channelInvites.filter(({ companyId }) => companyId === this.activeCompanyId());
        // The sought event still needs a channel in the active organisation; without one it stays
        // hidden.
        return this.showsAnyOf(channels) || (channels.length > 0 && id === this.askedId());
      }
      case CalendarEventType.Company:
        return this.availableCompanies().some(({ id }) => id === typeId && this.isChecked('companies', id));
      default:
        return true;
    }
  }

  /** Only channels with a box in the sidebar count, unless the event has none of them. */
  private showsAnyOf(channels: readonly FilterEntry[]): boolean {
    // An event in channel 4, listed and unticked, and in channel 9, not listed, is hidden: 9 would
    // count as ticked, but the user has no box to untick it. If 9 were its only channel, the event
    // would show.
    const listed = channels.filter(({ id }) => this.channelsHavingEvents().some((one) => one.id === id));
    return (listed.length ? listed : channels).some(({ id }) => this.isChecked('channels', id));
  }
}
