import { ChangeDetectionStrategy, Component, input, output } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

/** One choice of a group. The host keeps the group's value and gives it to every button. */
@Component({
  selector: 'app-radio-button',
  imports: [TranslatePipe],
  template: `
    <label [class.disabled]="disabled()">
      <input
        type="radio"
        [attr.id]="id()"
        [name]="name() ?? ''"
        [value]="value()"
        [disabled]="!!disabled()"
        [checked]="model() === value()"
        (change)="changeValue.emit(value()!)"
      />
      @if (text()) {
        <p [class.checked]="model() === value()">{{ text() | translate }}</p>
      }
    </label>
  `,
  styles: `
    :host {
      display: block;
    }

    label {
      display: inline-flex;
      align-items: center;
      gap: 10px;
      min-height: var(--target);
      cursor: pointer;
    }

    .disabled {
      opacity: 0.45;
      pointer-events: none;
    }

    input {
      flex: none;
      appearance: none;
      width: 20px;
      height: 20px;
      margin: 0;
      border-radius: var(--radius-full);
      box-shadow: inset 0 0 0 1.5px var(--line-control);
      cursor: inherit;
    }

    label:hover > input {
      box-shadow: inset 0 0 0 1.5px var(--text-soft);
    }

    label > input:checked {
      box-shadow: inset 0 0 0 6px var(--action);
    }

    .checked {
      font-weight: 600;
    }
  `,
  // The id belongs to the field, which a label elsewhere may name.
  host: { '[attr.id]': 'null' },
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class RadioButtonComponent<T = any> {
  readonly id = input<string | null>();
  readonly name = input<string | null>();
  /** Translation key. */
  readonly text = input<string | null>();
  /** The present value of the group. */
  readonly model = input<T | null>();
  readonly value = input<T>();
  readonly disabled = input<boolean | null>();
  readonly changeValue = output<T>();
}
