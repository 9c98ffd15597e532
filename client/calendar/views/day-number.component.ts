/*
 * Draws one day as a button and ties it to the grid directive around it. The template gives
 * tabindex 0 to the button whose cell is the grid's stop and -1 to the rest; focus writes the cell
 * back as the stop, so Tab returns to the day last focused. Clicks are not handled here but bubble
 * to the host element, where the parent listens.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import type { CalendarDate } from '../calendar-dates';
import { DayGridDirective } from './day-grid.directive';

/** The number of a day in a month's grid. Today is a ring, the selected day is ink. */
@Component({
  selector: 'app-day-number',
  template: `
    @let day = cell();
    <button
      type="button"
      class="date"
      [class.other]="day.isFromDifferentMonth"
      [class.today]="day.isToday && !day.isSelected"
      [class.selected]="day.isSelected"
      [class.dotted]="showsDot() && day.events.length"
      [tabIndex]="grid.stop() === day ? 0 : -1"
      [attr.aria-label]="label()"
      [attr.aria-current]="day.isToday ? 'date' : null"
      (focus)="grid.stop.set(day)"
    >
      <b>{{ day.date.date() }}</b>
    </button>
  `,
  styles: `
    .date {
      position: relative;
      display: grid;
      place-items: center;
      width: 100%;
      height: 32px;
      border-radius: var(--radius-full);
      outline-offset: -2px;
    }
    b {
      display: grid;
      place-items: center;
      width: min(1.75rem, 100%);
      height: min(1.75rem, 100%);
      border-radius: var(--radius-full);
      font: var(--type-note);
      font-weight: 550;
    }
    .date:hover b {
      background: var(--hover);
    }
    .other b {
      color: var(--text-faint);
      font-weight: 400;
    }
    .today b {
      box-shadow: inset 0 0 0 1.5px var(--mark);
      font-weight: 700;
    }
    .date.selected b {
      background: var(--action);
      color: var(--on-action);
      font-weight: 700;
    }
    .date.selected {
      outline-offset: 0;
    }
    .dotted::after {
      content: '';
      position: absolute;
      inset-block-end: 3px;
      width: 4px;
      height: 4px;
      border-radius: var(--radius-full);
      background: var(--icon-faint);
    }
    .dotted.selected::after {
      background: var(--on-action);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class DayNumberComponent {
  /**
   * Has to be the same object as in the grid's list, as the stop is compared by identity; a copy
   * would not match the stop that the grid picks at first.
   */
  readonly cell = input.required<CalendarDate>();
  /** Marks a day that has events. */
  readonly showsDot = input(false);
  /**
   * Comes from an element further up, so the component cannot be created outside an appDayGrid.
   */
  protected readonly grid = inject(DayGridDirective);

  /**
   * The visible number can occur twice in a grid that also holds days of neighbouring months;
   * weekday, month and year tell them apart.
   */
  protected readonly label = computed(() => this.cell().date.format('dddd, D MMMM YYYY'));
}
