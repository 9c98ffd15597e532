/*
 * Shows a small month with arrows for paging, separate from the date of the page. The paged date
 * is a local signal that starts from the page's date; the heading and the grid of days are derived
 * from it. Paging changes only this signal, and a new view or a new day throws the paging away.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  input,
  linkedSignal,
  untracked,
} from '@angular/core';
import type { CalendarView } from '@api/calendar/events.service';
import { MidnightService } from '@core/services/midnight.service';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { TranslatePipe } from '@ngx-translate/core';
import type { Dayjs } from 'dayjs';
import { matchEventsToDays, monthNameKey, rangeOfView } from '../calendar-dates';
import { MonthComponent } from '../views/month.component';

/** A small month from which to jump to a day. Paging through it does not move the page. */
@Component({
  selector: 'app-calendar-navigation',
  imports: [IconButtonComponent, MonthComponent, TranslatePipe],
  template: `
    <div>
      <app-icon-button
        hoverText="dashboard.calendar.navigation.previousMonth"
        icon="arrowLeft"
        (clicked)="onAddTime(-1)"
      />
      <span aria-live="polite">{{ monthName() | translate }} {{ selectedDate().year() }}</span>
      <app-icon-button
        hoverText="dashboard.calendar.navigation.nextMonth"
        icon="arrowRight"
        (clicked)="onAddTime(1)"
      />
    </div>
    <!-- A narrow window shows the chosen day in place of the sidebar. -->
    <app-month
      [calendarDates]="calendarDates()"
      [viewToNavigateTo]="view()"
      (click)="panes.setShowCalendarSidebar(false)"
    />
  `,
  styles: `
    :host {
      flex: none;
      padding-block-start: var(--space-2);
      border-block-start: 1px solid var(--line);
      --icon-button-size: 16px;
    }
    div {
      display: flex;
      align-items: center;
      justify-content: space-between;
      font: var(--type-label);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CalendarNavigationComponent {
  readonly view = input.required<CalendarView>();
  readonly pageDate = input.required<Dayjs>();
  /**
   * The template closes the sidebar through this on a click anywhere in the small month.
   */
  protected readonly panes = inject(ResponsiveWebAppService);
  private readonly today = inject(MidnightService).today;

  /** Its month is shown. It takes the page's date again when the view changes, and at midnight. */
  protected readonly selectedDate = linkedSignal({
    // Reading both signals here is what makes them reset the month. With the page on 15 March and
    // the sidebar paged to May, a change of view brings March back.
    source: () => [this.view(), this.today()],
    // Untracked, so that a new page date alone does not count as a reason to reset.
    computation: () => untracked(this.pageDate),
  });
  protected readonly monthName = computed(() => monthNameKey(this.selectedDate()));
  /**
   * The empty list means that this month carries no events. Its range follows the paged month,
   * while the page's own date and today are passed on unaffected by paging.
   */
  protected readonly calendarDates = computed(() =>
    matchEventsToDays([], rangeOfView('monthly', this.selectedDate()), this.pageDate(), this.today()),
  );

  protected onAddTime(months: number): void {
    // Day.js shortens a day that the target month lacks: 31 January plus one month is the last day
    // of February, and the next step gives the same day number in March. No month is skipped.
    this.selectedDate.update((date) => date.add(months, 'month'));
  }
}
