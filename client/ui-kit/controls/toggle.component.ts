import {
  ChangeDetectionStrategy,
  Component,
  computed,
  input,
  model,
  signal,
  type TemplateRef,
} from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { IconComponent } from '../icon/icon.component';
import { ModalConfirmationComponent } from '../modal/modal-confirmation.component';
import { FormControlBase, provideFormControl } from './form-control';

/** An on-off switch that may ask before it changes. */
@Component({
  selector: 'app-toggle',
  imports: [IconComponent, ModalConfirmationComponent, TranslatePipe],
  templateUrl: './toggle.component.html',
  styleUrl: './toggle.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [provideFormControl(() => ToggleComponent)],
  host: {
    '[class.disabled]': 'disabled()',
    '[class.revert]': 'mobileRevert()',
    '(click)': 'onClick($event)',
  },
})
export class ToggleComponent extends FormControlBase<boolean> {
  readonly value = model(false);
  readonly disabled = model(false);
  readonly labelOn = input<string | null>();
  /** Needed only where the text changes with the switch. */
  readonly labelOff = input<string | null>();
  /** A line below the label. */
  readonly subtitle = input<string | null>();
  /** With a title, the switch asks before it changes. */
  readonly confirmationTitle = input<string | null>();
  readonly confirmationMessage = input<string | null>();
  readonly confirmationTemplate = input<TemplateRef<unknown> | null>();
  /** The switch stands behind its label. */
  readonly mobileRevert = input(false);
  /** Gives the pin the style class "checked", as does `unChecked`. */
  readonly checked = input<boolean | null>();
  readonly unChecked = input<boolean | null>();
  /** The two labels side by side in place of the switch. */
  readonly textValue = input(false);

  /** The label tells the state; screen readers would add a second one. */
  protected readonly doesTextTellState = computed(
    () => !!this.labelOff() && this.labelOff() !== this.labelOn(),
  );
  protected readonly isAsking = signal(false);

  override writeValue(value: boolean): void {
    this.value.set(value);
  }

  override setDisabledState(isDisabled: boolean): void {
    this.disabled.set(isDisabled);
  }

  protected onClick(event: Event): void {
    event.preventDefault();
    if (this.disabled()) return;
    if (this.confirmationTitle()) this.isAsking.set(true);
    else this.invert();
  }

  protected onConfirmed(): void {
    this.isAsking.set(false);
    this.invert();
  }

  private invert(): void {
    const value = !this.value();
    this.value.set(value);
    this.reportChange(value);
  }
}
