/*
 * Shows a single day: a dated heading, a row of buttons for the all-day events, and a time grid
 * below. Both parts are derived from the same two inputs, so a new date or list updates them
 * together.
 */
import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';
import type { CalendarEvent } from '@core/models/calendar/calendar-event';
import { TranslatePipe } from '@ngx-translate/core';
import dayjs, { type Dayjs } from 'dayjs';
import advancedFormat from 'dayjs/plugin/advancedFormat';
import { occurrenceKey } from '../calendar-dates';
import { EventEntryDirective } from './event-entry.directive';
import { TimeGridComponent } from './time-grid.component';

// The heading's "Do" token, as in 3rd, needs this plugin. It extends Day.js for the whole program,
// and extending again elsewhere does no harm.
dayjs.extend(advancedFormat);

@Component({
  selector: 'app-daily-view',
  imports: [EventEntryDirective, TimeGridComponent, TranslatePipe],
  template: `
    <h2>{{ selectedDate().format('dddd, Do MMMM YYYY') }}</h2>
    <div class="all-day">
      <span class="label">{{ 'dashboard.calendar.dailyView.allDay' | translate }}</span>
      @for (event of allDayEvents(); track occurrenceKey(event)) {
        <button class="block" [appEventEntry]="event">
          <bdi>{{ event.name }}</bdi>
        </button>
      }
    </div>
    <app-time-grid [days]="days()" [firstSlot]="13" />
  `,
  styleUrls: ['./blocks.css', '../kinds.css', './daily-view.component.css'],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class DailyViewComponent {
  readonly selectedDate = input.required<Dayjs>();
  readonly events = input<CalendarEvent[]>([]);

  /**
   * Templates reach only class members, so the imported function is held here for the track
   * expression.
   */
  protected readonly occurrenceKey = occurrenceKey;
  protected readonly allDayEvents = computed(() => this.events().filter(({ allDay }) => allDay));
  /**
   * The grid takes a list of days, here of length one. It receives the events unfiltered, all-day
   * ones included.
   */
  protected readonly days = computed(() => [{ date: this.selectedDate(), events: this.events() }]);
}
