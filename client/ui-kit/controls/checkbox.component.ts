import { ChangeDetectionStrategy, Component, input, model } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { IconComponent } from '../icon/icon.component';

@Component({
  selector: 'app-checkbox',
  imports: [IconComponent, TranslatePipe],
  template: `
    <label>
      <span class="box" [class.checked]="isSelected()">
        <input
          #field
          type="checkbox"
          [id]="id() ?? ''"
          [name]="name()"
          [attr.aria-label]="ariaLabel() || null"
          [attr.tabindex]="isTabStop() ? null : -1"
          [disabled]="disabled()"
          [checked]="isSelected()"
          (change)="isSelected.set(field.checked)"
        />
        <app-icon icon="check" />
      </span>
      @if (text()) {
        <span>{{ text() | translate }}</span>
      }
    </label>
  `,
  styleUrl: './checkbox.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  // The id belongs to the field, which a label elsewhere may name.
  host: { '[attr.id]': 'null', '[class.disabled]': 'disabled()', '[class.is-selected]': 'isSelected()' },
})
export class CheckboxComponent {
  /** Accepted, not used. */
  readonly for = input<string | null>();
  readonly id = input<string | null>();
  readonly text = input<string | null>();
  readonly disabled = input(false);
  readonly isSelected = model(false);
  readonly name = input('');
  /** Names a box without text. Already translated. */
  readonly ariaLabel = input<string | null>();
  /** False in rows that are ticked with a key of their own. */
  readonly isTabStop = input(true);
}
