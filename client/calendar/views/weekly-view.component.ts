/*
 * Shows a week as a row of heads, a row of all-day events and the time grid below. The all-day
 * events are picked out here, while the time grid gets the unfiltered dates and drops them in its
 * own layout, so an event shows in only one of the two. Heads and all-day cells come from the same
 * computed list, which keeps their columns in step.
 */
import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';
import { type CalendarDate, calendarWeekOf, isWeekend, occurrenceKey, WEEKDAYS } from '../calendar-dates';
import { EventEntryDirective } from './event-entry.directive';
import { TimeGridComponent } from './time-grid.component';

@Component({
  selector: 'app-weekly-view',
  imports: [EventEntryDirective, TimeGridComponent, TranslatePipe],
  template: `
    <div class="row heads">
      <span class="label"
        >{{ 'dashboard.calendar.weeklyView.calendarWeeks' | translate }}{{ calendarWeek() }}</span
      >
      @for (day of days(); track day.name) {
        <span class="cut" [class.weekend]="day.isWeekend" [attr.aria-current]="day.isToday ? 'date' : null"
          >{{ day.name | translate }} <b>{{ day.number }}</b></span
        >
      }
    </div>
    <div class="row all-day">
      <span class="label">{{ 'dashboard.calendar.dailyView.allDay' | translate }}</span>
      @for (day of days(); track day.name) {
        <div role="group" [class.weekend]="day.isWeekend" [attr.aria-label]="day.label">
          @for (event of day.allDayEvents; track occurrenceKey(event)) {
            <button class="block" [appEventEntry]="event">
              <bdi>{{ event.name }}</bdi>
            </button>
          }
        </div>
      }
    </div>
    <!-- It opens at 07:00, with room for that hour's label. -->
    <app-time-grid [days]="calendarDates()" [firstSlot]="13.5" />
  `,
  styleUrls: ['./blocks.css', '../kinds.css', './weekly-view.component.css'],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class WeeklyViewComponent {
  /**
   * Needs at least one date, as the week number is read from the first, and at most seven, as each
   * takes its name from WEEKDAYS.
   */
  readonly calendarDates = input.required<readonly CalendarDate[]>();

  protected readonly occurrenceKey = occurrenceKey;
  protected readonly calendarWeek = computed(() => calendarWeekOf(this.calendarDates()[0].date));
  /**
   * The name goes by position but the weekend by the date itself, so the dates must run in the
   * order of WEEKDAYS. The name is also the template's track key, so the columns are reused when
   * the week changes.
   */
  protected readonly days = computed(() =>
    this.calendarDates().map(({ date, events, isToday }, index) => ({
      name: `dashboard.calendar.weeklyView.dayLabels.${WEEKDAYS[index]}`,
      number: date.date(),
      label: date.format('dddd, D MMMM YYYY'),
      isToday,
      isWeekend: isWeekend(date),
      allDayEvents: events.filter(({ allDay }) => allDay),
    })),
  );
}
