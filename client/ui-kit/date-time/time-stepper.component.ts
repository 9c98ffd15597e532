import { ChangeDetectionStrategy, Component, computed, input, output, type Signal } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { IconComponent } from '../icon/icon.component';
import { withLatinDigits } from '../text/latin-digits';

type Part = 'hour' | 'minute';

/** The hour and minute of a date, to type or to step through. The day never changes. */
@Component({
  selector: 'app-time-stepper',
  imports: [IconComponent, TranslatePipe],
  template: `
    @for (field of fields(); track field.part) {
      {{ $first ? '' : ':' }}
      <div class="stepper">
        <!-- The keyboard steps with the arrow keys in the field. -->
        <button
          type="button"
          tabindex="-1"
          [attr.aria-label]="'owlDateTime.earlier' | translate"
          (click)="step(field.part, -1)"
        >
          <app-icon icon="minus" />
        </button>
        <input
          #box
          role="spinbutton"
          inputmode="numeric"
          maxlength="2"
          [attr.aria-label]="field.label | translate"
          [attr.aria-valuenow]="+field.text"
          [value]="field.text"
          (focus)="box.select()"
          (change)="type(field.part, box)"
          (keydown)="onKey(field.part, box, $event)"
        />
        <button
          type="button"
          tabindex="-1"
          [attr.aria-label]="'owlDateTime.later' | translate"
          (click)="step(field.part, 1)"
        >
          <app-icon icon="add" />
        </button>
      </div>
    }
    @if (has12Hours()) {
      <button type="button" class="half" (click)="step('hour', 12)">{{ isPm() ? 'PM' : 'AM' }}</button>
    }
  `,
  styles: `
    :host {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      font: var(--type-heading);
      direction: ltr;
    }

    .stepper,
    .half {
      height: var(--target);
      padding-inline: var(--space-1);
      border-radius: var(--radius-m);
      background: var(--hover);
    }

    .stepper {
      display: flex;
      flex: 1;
      align-items: center;
      min-width: 0;
    }

    .stepper button {
      display: grid;
      flex: 0 1 32px;
      place-items: center;
      height: 32px;
      border-radius: var(--radius-m);
    }

    .half {
      flex: 0 0 40px;
      font: var(--type-label);
    }

    button:hover {
      background: var(--press);
    }

    input {
      flex: 1 0 24px;
      width: 0;
      padding: 0;
      border: 0;
      border-radius: var(--radius-s);
      background: none;
      text-align: center;
    }

    app-icon {
      width: 16px;
      height: 16px;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class TimeStepperComponent {
  /** A signal, as on touch screens the next press may come before the typed value has been drawn. */
  readonly value = input.required<Signal<Date>>();
  readonly has12Hours = input(false);
  readonly valueChange = output<Date>();
  /** Enter in one of the fields. */
  readonly confirmed = output<void>();

  protected readonly isPm = computed(() => this.value()().getHours() >= 12);
  protected readonly fields = computed(() => [
    { part: 'hour' as const, label: 'owlDateTime.hour', text: this.textOf('hour') },
    { part: 'minute' as const, label: 'owlDateTime.minute', text: this.textOf('minute') },
  ]);

  protected step(part: Part, by: number, from = this.value()()): void {
    if (part === 'minute')
      return this.valueChange.emit(withPart(from, part, (from.getMinutes() + by + 60) % 60));
    const hoursLater = (count: number) => withPart(from, part, (from.getHours() + count + 24) % 24);
    // Stepping back into the hour that the clocks skip would land where it started.
    const next = hoursLater(by);
    this.valueChange.emit(next.getHours() === from.getHours() ? hoursLater(2 * by) : next);
  }

  protected type(part: Part, box: HTMLInputElement): void {
    const typed = this.takeTyped(part, box);
    if (typed) this.valueChange.emit(typed);
  }

  protected onKey(part: Part, box: HTMLInputElement, event: KeyboardEvent): void {
    if (event.key === 'Enter') {
      this.type(part, box);
      this.confirmed.emit();
    } else if (event.key === 'ArrowUp' || event.key === 'ArrowDown') {
      this.step(part, event.key === 'ArrowUp' ? 1 : -1, this.takeTyped(part, box));
    } else return;
    event.preventDefault();
  }

  /** The value with the number in the field, if that is a new and valid one. */
  private takeTyped(part: Part, box: HTMLInputElement): Date | undefined {
    const text = withLatinDigits(box.value.trim());
    // The field shows the old number until a new one has been accepted.
    box.value = this.textOf(part);
    if (text === box.value || !/^\d+$/.test(text) || +text > (part === 'hour' ? 23 : 59)) return undefined;
    const isHalfDay = part === 'hour' && this.has12Hours() && +text <= 12;
    return withPart(this.value()(), part, isHalfDay ? (+text % 12) + (this.isPm() ? 12 : 0) : +text);
  }

  private textOf(part: Part): string {
    const hours = this.value()().getHours();
    const hour = this.has12Hours() ? hours % 12 || 12 : hours;
    return String(part === 'hour' ? hour : this.value()().getMinutes()).padStart(2, '0');
  }
}

function withPart(value: Date, part: Part, number: number): Date {
  const date = new Date(value);
  if (part === 'hour') date.setHours(number, date.getMinutes(), 0, 0);
  else date.setMinutes(number, 0, 0);
  return date;
}
