import { ChangeDetectionStrategy, Component, input, model, output } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { LabelInputComponent } from '../controls/label-input.component';
import { FocusOnInitDirective } from '../directives/focus-on-init.directive';
import { DIALOG_PARTS } from './dialog-parts';

/**
 * The form of the dialogs that ask for a name. All texts are translation keys. Projected content follows the field;
 * what has the attribute `footer` stands before the button.
 */
@Component({
  selector: 'app-name-modal',
  imports: [DIALOG_PARTS, FocusOnInitDirective, FormsModule, LabelInputComponent],
  template: `
    <app-modal [width]="500" [allowClose]="!isSaving()" (close)="dismissed.emit()">
      <app-modal-head>{{ heading() | translate }}</app-modal-head>
      <app-modal-content>
        @if (description()) {
          <p>{{ description() | translate }}</p>
        }
        <app-label-input
          appFocusOnInit
          autocomplete="off"
          [label]="label() | translate"
          [maxLength]="maxLength()"
          [valid]="!error()"
          [(ngModel)]="name"
          (enter)="submit()"
        />
        <ng-content />
        <p class="error" role="alert">{{ error() | translate }}</p>
      </app-modal-content>
      <app-modal-footer>
        <ng-content select="[footer]" />
        <app-button
          [text]="confirm()"
          buttonType="containedButton"
          [disabled]="!canSubmit()"
          [loading]="isSaving()"
          (clicked)="submit()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  styles: `
    app-label-input {
      margin-block-start: var(--space-3);
    }

    .error {
      min-height: 18px;
      margin-block-start: var(--space-2);
      color: var(--danger);
      font: var(--type-note);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class NameModalComponent {
  readonly heading = input.required<string>();
  readonly description = input('');
  readonly label = input.required<string>();
  readonly confirm = input.required<string>();
  readonly error = input('');
  readonly isSaving = input(false);
  readonly canSubmit = input(true);
  readonly maxLength = input<number>();
  readonly name = model('');
  readonly submitted = output<string>();
  readonly dismissed = output<void>();

  protected submit(): void {
    if (this.canSubmit() && !this.isSaving()) this.submitted.emit(this.name());
  }
}
