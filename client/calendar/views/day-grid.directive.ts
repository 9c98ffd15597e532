import { Directive, ElementRef, inject, input, linkedSignal } from '@angular/core';
import { catchLostFocus } from '@kit/overlay/catch-lost-focus';
import { directionOf } from '@kit/overlay/connected-overlay';
import type { CalendarDate } from '../calendar-dates';

/** Makes the days of a month one tab stop; the arrow keys move by days and weeks. */
@Directive({
  selector: '[appDayGrid]',
  host: { '(keydown)': 'onKey($event)', '(focusin)': 'onFocus($event)' },
})
export class DayGridDirective {
  readonly appDayGrid = input.required<readonly CalendarDate[]>();
  private readonly grid = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  /** The cell that Tab leads to. */
  readonly stop = linkedSignal(
    () =>
      this.appDayGrid().find((cell) => cell.isSelected) ??
      this.appDayGrid().find((cell) => !cell.isFromDifferentMonth),
  );

  private focusedDay?: Element | null;

  constructor() {
    // Such as when the only event of a day is deleted.
    catchLostFocus(this.grid, () => this.focusedDay?.querySelector('button') ?? null);
  }

  protected onFocus({ target }: FocusEvent): void {
    this.focusedDay = (target as Element).closest('.day');
  }

  protected onKey(event: KeyboardEvent): void {
    const days = [...this.grid.querySelectorAll<HTMLElement>('button.date')];
    const from = days.indexOf(event.target as HTMLElement);
    const right = directionOf(this.grid) === 'rtl' ? -1 : 1;
    const steps: Record<string, number> = { ArrowRight: right, ArrowLeft: -right, ArrowDown: 7, ArrowUp: -7 };
    if (from < 0 || event.altKey || !steps[event.key]) return;
    event.preventDefault();
    days[from + steps[event.key]]?.focus();
  }
}
