/*
 * Draws the name of one day, with a line on both sides unless the host has the class `floating`.
 * The text comes from `dayLabel`, which needs the language and the current day, or in print mode
 * from the plain date pattern. Both are read as signals while the template runs, so the label is
 * renewed when they change, although the component is OnPush.
 */
import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { shortDatePattern } from '@kit/text/short-date';
import { toSignal } from '@angular/core/rxjs-interop';
import { MidnightService } from '@core/services/midnight.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import dayjs from 'dayjs';
import { dayLabel } from './day-label';

/** Names a day between the messages, and as a floating label over them. */
@Component({
  selector: 'app-day-label',
  template: '{{ getLabel(date()) }}',
  styles: `
    :host {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      padding-block: var(--space-3) var(--space-1);
      color: var(--text-faint);
      font: var(--type-meta);
      font-weight: 600;
      white-space: nowrap;
    }

    :host::before,
    :host::after {
      content: '';
      flex: 1;
      border-block-start: 1px solid var(--line);
    }

    :host(.floating) {
      padding: var(--space-1) var(--space-3);
      border-radius: var(--radius-full);
      background: var(--raised);
      box-shadow: var(--shadow-1);
    }

    :host(.floating)::before,
    :host(.floating)::after {
      display: none;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class DayLabelComponent {
  readonly date = input.required<Date>();
  /** On paper, "Yesterday" is soon another day. */
  readonly printMode = input(false);
  private readonly today = inject(MidnightService).today;
  /**
   * With `requireSync`, the stream must emit on subscription, or `toSignal` throws; in return the
   * language is never undefined here.
   */
  private readonly language = toSignal(inject(TolvarinService).userLanguage$, { requireSync: true });

  getLabel(date: Date): string {
    const language = this.language();
    // Returns before `today` is read, so a printed label does not depend on the current day.
    if (this.printMode()) return dayjs(date).format(shortDatePattern(language));
    return dayLabel(date, language, this.today());
  }
}
