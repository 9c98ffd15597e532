/*
 * Draws the weekday names and then the days in one grid of seven columns, and leads a clicked day
 * to the view that the parent chose. The same array feeds the grid directive and the loop, so the
 * first tab stop is one of the drawn cells.
 */
import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { type CalendarView, EventsService } from '@api/calendar/events.service';
import { TranslatePipe } from '@ngx-translate/core';
import { type CalendarDate, WEEKDAYS } from '../calendar-dates';
import { DayGridDirective } from './day-grid.directive';
import { DayNumberComponent } from './day-number.component';

/** A small month: days without their events. */
@Component({
  selector: 'app-month',
  imports: [DayGridDirective, DayNumberComponent, TranslatePipe],
  template: `
    <div [appDayGrid]="calendarDates()">
      @for (name of dayNames; track name) {
        <span aria-hidden="true">{{ name | translate }}</span>
      }
      @for (cell of calendarDates(); track cell.date.unix()) {
        <app-day-number [cell]="cell" [showsDot]="true" (click)="onGoToDay(cell)" />
      }
    </div>
  `,
  styles: `
    div {
      display: grid;
      grid-template-columns: repeat(7, minmax(0, 1fr));
      text-align: center;
    }
    span {
      color: var(--text-faint);
      font: var(--type-meta);
      line-height: 28px;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class MonthComponent {
  /**
   * Has to begin on the first day of WEEKDAYS, as the cells follow the names without an offset;
   * otherwise days stand under the wrong name.
   */
  readonly calendarDates = input.required<readonly CalendarDate[]>();
  readonly viewToNavigateTo = input.required<CalendarView>();
  private readonly api = inject(EventsService);

  protected readonly dayNames = WEEKDAYS.map((day) => `dashboard.calendar.month.dayLabels.${day}`);

  /**
   * Enter and Space on the focused day also arrive here, as a button turns them into clicks.
   */
  protected onGoToDay({ date }: CalendarDate): void {
    void this.api.navigateTo(this.viewToNavigateTo(), date.toDate());
  }
}
