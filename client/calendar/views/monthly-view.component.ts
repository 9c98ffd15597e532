/*
 * Draws the month as one flat run of days, with a week number before every seventh, and an event
 * list only in days that have events. A click on the day number leads to the daily view. The event
 * list is its sibling, so a click on an event does not navigate.
 */
import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { EventsService } from '@api/calendar/events.service';
import { TranslatePipe } from '@ngx-translate/core';
import { type CalendarDate, calendarWeekOf, WEEKDAYS } from '../calendar-dates';
import { DayGridDirective } from './day-grid.directive';
import { DayNumberComponent } from './day-number.component';
import { EventListComponent } from './event-list.component';

/**
 * The class "day" is more than style: the grid directive looks for it to remember the focused day.
 * The weekend is found by position, indexes 5 and 6, then 12 and 13, so the dates must start on a
 * Monday.
 */
@Component({
  selector: 'app-monthly-view',
  imports: [DayGridDirective, DayNumberComponent, EventListComponent, TranslatePipe],
  template: `
    <div class="month" [appDayGrid]="calendarDates()">
      <span class="label">{{ 'dashboard.calendar.monthlyView.calendarWeeks' | translate }}</span>
      @for (name of dayNames; track name) {
        <span class="label cut" [class.weekend]="$index > 4">{{ name | translate }}</span>
      }
      @for (cell of calendarDates(); track cell.date.unix()) {
        @if ($index % 7 === 0) {
          <span class="week-number">{{ calendarWeekOf(cell.date) }}</span>
        }
        <div class="day" [class.weekend]="$index % 7 > 4" [class.other]="cell.isFromDifferentMonth">
          <app-day-number [cell]="cell" (click)="onGoToDay(cell)" />
          @if (cell.events.length) {
            <app-event-list [events]="cell.events" />
          }
        </div>
      }
    </div>
  `,
  styleUrl: './monthly-view.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class MonthlyViewComponent {
  readonly calendarDates = input.required<readonly CalendarDate[]>();
  private readonly api = inject(EventsService);

  protected readonly dayNames = WEEKDAYS.map((day) => `dashboard.calendar.monthlyView.dayLabels.${day}`);
  /**
   * A template sees only members of its class, hence the field for an imported function.
   */
  protected readonly calendarWeekOf = calendarWeekOf;

  protected onGoToDay({ date }: CalendarDate): void {
    void this.api.navigateTo('daily', date.toDate());
  }
}
