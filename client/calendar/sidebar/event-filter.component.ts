/*
 * Presents the tick boxes for channels and organisations and looks up the subscription addresses
 * of a calendar the user picks. The ticks themselves live in EventFilterService; this class only
 * groups them for the template. A pick is stored as a signal, which triggers a request, and the
 * matching calendar is then found in the answer. Errors travel as values through the same stream,
 * so a failed request does not end it and a retry can follow.
 */
import type { ConnectedPosition } from '@angular/cdk/overlay';
import { ChangeDetectionStrategy, Component, computed, inject, signal } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { EventsService } from '@api/calendar/events.service';
import { CalendarEventType } from '@core/models/calendar/calendar-event';
import { ApiError } from '@core/request/api-error';
import { isNarrow } from '@core/services/current-window-width';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { CheckboxComponent } from '@kit/controls/checkbox.component';
import { IconComponent } from '@kit/icon/icon.component';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { PopoverComponent } from '@kit/popover/popover.component';
import { PopoverDirective } from '@kit/popover/popover.directive';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, map, switchMap } from 'rxjs';
import { type AvailableCalendar, CalendarAddressesComponent } from './calendar-addresses.component';
import { EventFilterService } from './event-filter.service';

/**
 * Puts the bottom start corner of the popover at the middle of the link's end edge, so it opens
 * sideways and upwards.
 */
const besideLink: ConnectedPosition[] = [
  { originX: 'end', originY: 'center', overlayX: 'start', overlayY: 'bottom' },
];

/** Ticks for the calendars to show, and the addresses at which other programs subscribe to them. */
@Component({
  selector: 'app-event-filter',
  imports: [
    CalendarAddressesComponent,
    CheckboxComponent,
    IconButtonComponent,
    IconComponent,
    LoadFailedComponent,
    PopoverComponent,
    PopoverDirective,
    RovingListDirective,
    TranslatePipe,
  ],
  templateUrl: './event-filter.component.html',
  styleUrls: ['../kinds.css', './event-filter.component.css'],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class EventFilterComponent {
  private readonly api = inject(EventsService);
  protected readonly filter = inject(EventFilterService);
  protected readonly panes = inject(ResponsiveWebAppService);
  protected readonly showCloseButton = isNarrow;

  protected readonly personal = CalendarEventType.Personal;
  protected readonly besideLink = besideLink;
  /**
   * Channels disappear as a group when there are none, whereas organisations stay even when empty.
   * An empty group counts as fully checked, because every() is true for an empty list. The const
   * assertion keeps each key a literal that isChecked() accepts.
   */
  protected readonly groups = computed(() =>
    (
      [
        { key: 'channels', type: CalendarEventType.Channel, entries: this.filter.channelsHavingEvents() },
        { key: 'companies', type: CalendarEventType.Company, entries: this.filter.availableCompanies() },
      ] as const
    )
      .filter(({ key, entries }) => entries.length || key === 'companies')
      .map((group) => ({
        ...group,
        areAllChecked: group.entries.every(({ id }) => this.filter.isChecked(group.key, id)),
      })),
  );

  private readonly chosen = signal<{ type: CalendarEventType; id?: number } | null>(null);
  /** Asked for at every choice: a channel has an address only once it has events. */
  private readonly availableCalendars = toSignal(
    toObservable(this.chosen).pipe(
      filter(Boolean),
      switchMap(() => this.api.listAvailableCalendars()),
      map((calendars) => (calendars instanceof ApiError ? calendars : (calendars as AvailableCalendar[]))),
    ),
  );
  /**
   * Stays true during a retry, since the signal keeps the old answer until the next one arrives.
   */
  protected readonly haveAddressesFailed = computed(() => this.availableCalendars() instanceof ApiError);
  protected readonly selectedCalendar = computed(() => {
    const [chosen, calendars] = [this.chosen(), this.availableCalendars()];
    if (!chosen || !Array.isArray(calendars)) return undefined;
    // Without an id the first calendar of the type is taken. Otherwise the listed id is converted
    // first, so that '7' from the server matches the chosen 7.
    return calendars.find(
      ({ type, id }) => type === chosen.type && (chosen.id === undefined || Number(id) === chosen.id),
    );
  });

  protected getCalendarlink(type: CalendarEventType, id?: number): void {
    // A new object each time, so that picking the same calendar again still notifies and sends a
    // request.
    this.chosen.set({ type, id });
  }

  protected reloadAddresses(): void {
    // The copy holds the same values but is a different object, which the signal treats as a
    // change. If nothing was chosen, null stays null and no request goes out.
    this.chosen.update((chosen) => chosen && { ...chosen });
  }
}
