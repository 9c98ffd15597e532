/*
 * Lays out a year as small months, each under a button with its name. The name leads to the
 * monthly view, a day inside to the daily one. The position in the outer array is the month, and
 * serves as track key, translation key and target.
 */
import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { EventsService } from '@api/calendar/events.service';
import { TranslatePipe } from '@ngx-translate/core';
import type { Dayjs } from 'dayjs';
import type { CalendarDate } from '../calendar-dates';
import { MonthComponent } from './month.component';

@Component({
  selector: 'app-yearly-view',
  imports: [MonthComponent, TranslatePipe],
  template: `
    @for (cells of monthlyDates(); track $index) {
      <div>
        <h2>
          <button type="button" (click)="onGoToMonth($index)">
            {{ 'dashboard.calendar.monthlyView.months.' + $index | translate }}
          </button>
        </h2>
        <app-month viewToNavigateTo="daily" [calendarDates]="cells" />
      </div>
    }
  `,
  styles: `
    /* Four in a row, or as many as have room. */
    :host {
      display: grid;
      grid-template-columns: repeat(auto-fill, minmax(max(196px, 21%), 1fr));
      gap: var(--space-2) var(--space-5);
      padding: var(--space-3) var(--space-4);
      overflow: hidden auto;
      scrollbar-width: thin;
    }
    button {
      height: 32px;
      padding-inline: var(--space-2);
      border-radius: var(--radius-m);
      font: var(--type-label);
    }
    button:hover {
      background: var(--hover);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class YearlyViewComponent {
  /**
   * In order from January and without gaps, as index 0 is taken for January.
   */
  readonly monthlyDates = input.required<readonly CalendarDate[][]>();
  readonly selectedDate = input.required<Dayjs>();
  private readonly api = inject(EventsService);

  protected onGoToMonth(month: number): void {
    // Day.js counts months from 0 too. It keeps the year and returns a new object, so the input is
    // unchanged; a day too late for the month becomes its last, as 31 January does in February.
    void this.api.navigateTo('monthly', this.selectedDate().month(month).toDate());
  }
}
