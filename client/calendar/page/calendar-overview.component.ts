/*
 * Shows the calendar page for the view and date in the address. The two give a visible range, an
 * effect loads the events of that range, and filtering and grouping into days follow as computed
 * values. The handlers for moving about navigate instead of setting the date, so a changed address
 * sends the new date through the same chain. The services for actions, filter and loading are
 * provided by the component, so the page and its children share one instance of each for as long
 * as the page lives.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  inject,
  input,
  linkedSignal,
  untracked,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { type CalendarView, EventsService } from '@api/calendar/events.service';
import { MarketplaceToolsEnum } from '@base/protocol/companies';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { isNarrow } from '@core/services/current-window-width';
import { MidnightService } from '@core/services/midnight.service';
import { selectActiveCompany } from '@core/store/companies';
import { selectPermissions } from '@core/store/permissions';
import { ButtonComponent } from '@kit/button/button.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { TouchHandlerDirective } from '@kit/directives/touch-handler.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TabsHeadComponent, TabsHeadItemComponent } from '@kit/tabs/tabs-head.component';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import dayjs, { type Dayjs } from 'dayjs';
import {
  CALENDAR_VIEWS,
  matchEventsToDays,
  monthGridsOfYear,
  monthNameKey,
  rangeOfView,
  readViewDate,
  VIEW_UNITS,
} from '../calendar-dates';
import { EventPopoverComponent } from '../detail/event-popover.component';
import { CalendarNavigationComponent } from '../sidebar/calendar-navigation.component';
import { EventFilterComponent } from '../sidebar/event-filter.component';
import { EventFilterService } from '../sidebar/event-filter.service';
import { DailyViewComponent } from '../views/daily-view.component';
import { MonthlyViewComponent } from '../views/monthly-view.component';
import { WeeklyViewComponent } from '../views/weekly-view.component';
import { YearlyViewComponent } from '../views/yearly-view.component';
import { EventActionsService } from './event-actions.service';
import { LoadedEventsService } from './loaded-events.service';
import { injectOwnChannels } from './own-channels';

/** The calendar: filters and a small month on the desk, and a day, week, month or year on the sheet. */
@Component({
  selector: 'app-calendar-overview',
  imports: [
    ButtonComponent,
    CalendarNavigationComponent,
    DailyViewComponent,
    EventFilterComponent,
    EventPopoverComponent,
    IconButtonComponent,
    IconComponent,
    LoadFailedComponent,
    MonthlyViewComponent,
    SpinnerComponent,
    TabsHeadComponent,
    TabsHeadItemComponent,
    TouchHandlerDirective,
    TranslatePipe,
    WeeklyViewComponent,
    YearlyViewComponent,
  ],
  templateUrl: './calendar-overview.component.html',
  styleUrl: './calendar-overview.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [EventActionsService, EventFilterService, LoadedEventsService],
})
export class CalendarOverviewComponent {
  /** From the address, as is `viewDate`. */
  readonly view = input.required<CalendarView>();
  readonly viewDate = input<string>();
  private readonly api = inject(EventsService);
  private readonly store = inject(Store);
  private readonly filter = inject(EventFilterService);
  private readonly today = inject(MidnightService).today;
  protected readonly loaded = inject(LoadedEventsService);
  protected readonly actions = inject(EventActionsService);
  protected readonly panes = inject(ResponsiveWebAppService);
  protected readonly isPhone = inject(BrowserSupportService).isMobileBrowser;
  protected readonly isNarrow = isNarrow;

  protected readonly tabs = CALENDAR_VIEWS.map((view) => ({
    view,
    label: `dashboard.calendar.calendarOverview.${VIEW_UNITS[view]}`,
  }));
  /** An address without a date means today, and a date that cannot be read leaves the page where it was. */
  protected readonly selectedDate = linkedSignal<string | undefined, Dayjs>({
    source: this.viewDate,
    // After a readable date, an unreadable one keeps the former value; as the very first address
    // it has no former value and gives today. An absent date skips the former value altogether.
    // `today` is read only as the last resort, so a page that stands on an explicit date does not
    // move when it changes.
    computation: (text, previous) =>
      (text ? (readViewDate(text) ?? previous?.value) : undefined) ?? dayjs(this.today()),
  });
  protected readonly monthName = computed(() => monthNameKey(this.selectedDate()));
  /**
   * Used for loading and for the grouping into days, so that the events fetched and the days drawn
   * cover the same span.
   */
  private readonly range = computed(() => rangeOfView(this.view(), this.selectedDate()));
  /**
   * Works on what is already loaded: a changed filter does not touch `range` and therefore starts
   * no loading.
   */
  protected readonly shownEvents = computed(() =>
    this.loaded.events().filter((event) => this.filter.shows(event)),
  );
  protected readonly calendarDates = computed(() =>
    matchEventsToDays(this.shownEvents(), this.range(), this.selectedDate(), this.today()),
  );
  /**
   * Computed values are lazy, so the grids are built only when something reads them.
   */
  protected readonly monthlyDates = computed(() =>
    monthGridsOfYear(this.calendarDates(), this.selectedDate()),
  );

  private readonly permissions = this.store.selectSignal(selectPermissions);
  private readonly channels = injectOwnChannels();
  /**
   * False while there are no permissions. Managing a single channel is enough for the second
   * argument.
   */
  protected readonly canUserCreateEvents = computed(() => {
    const permissions = this.permissions();
    const managesChannel = this.channels().some(({ manager }) => manager);
    return !!permissions && this.api.getAvailableEventTypes(permissions, managesChannel).length > 0;
  });
  /**
   * `requireSync` spares an undefined start value, but makes `toSignal` throw if the stream does
   * not emit on subscription.
   */
  private readonly isSidebarWanted = toSignal(this.panes.showCalendarSidebar$, { requireSync: true });
  /**
   * A wide window shows the sidebar in any case; the stored wish counts only in a narrow one.
   */
  protected readonly showCalendarSidebar = computed(() => !isNarrow() || this.isSidebarWanted());

  constructor() {
    // Whoever comes for a day, from a card or a line in a chat, finds it in sight in a narrow window, too.
    effect(() => {
      // An address without a date leaves the sidebar as it is.
      if (this.viewDate()) this.panes.setShowCalendarSidebar(false);
    });
    effect(() => {
      // Read outside `untracked`, so a new range starts the loading. Signals read inside `load`
      // must not become triggers, or its own writes could run the effect again.
      const range = this.range();
      untracked(() => this.loaded.load(range));
    });
    const router = inject(Router);
    const company = this.store.selectSignal(selectActiveCompany);
    effect(() => {
      // Runs at the start and again when the active company changes, so a switch to one without
      // the calendar tool leaves the page. Having no active company counts the same.
      if (!company()?.hasMarketplaceTool(MarketplaceToolsEnum.Calendar)) void router.navigateByUrl('/');
    });
  }

  /** A narrow window shows the sidebar or the month. */
  protected showSidebar(): void {
    this.panes.setShowCalendarSidebar(true);
    this.panes.setShowNavigationbar(true);
  }

  protected onGoToView(view: CalendarView): void {
    // Carries the selected date over, so the new view opens around the same day.
    void this.api.navigateTo(view, this.selectedDate().toDate());
  }

  protected onAddTime(amount: number): void {
    // `amount` counts units of the current view, and a negative one goes back. When the unit is a
    // month, dayjs limits the day to the target month: 31 January plus 1 becomes the last day of
    // February.
    void this.api.navigateTo(this.view(), this.selectedDate().add(amount, VIEW_UNITS[this.view()]).toDate());
  }

  protected onShowToday(): void {
    void this.api.navigateTo(this.view(), new Date());
  }
}
