/*
 * Shows a dialog with one text field and one confirm button, and leaves each decision to the
 * parent. The typed text lives in `name`, and both Enter and the button pass through `submit()`,
 * which hands it out. Closing the modal only emits `dismissed`, so the parent must remove the
 * dialog itself, also after a successful save.
 */
import { ChangeDetectionStrategy, Component, input, model, output } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { ButtonEnum } from '@kit/button/button-styles';
import { ButtonComponent } from '@kit/button/button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import {
  ModalContentComponent,
  ModalFooterComponent,
  ModalHeadComponent,
} from '@kit/modal/modal-slots.component';
import { ModalComponent } from '@kit/modal/modal.component';
import { TranslatePipe } from '@ngx-translate/core';

/** The form of the dialogs that ask for one name. All texts are translation keys. */
@Component({
  selector: 'app-name-modal',
  imports: [
    ButtonComponent,
    FocusOnInitDirective,
    FormsModule,
    LabelInputComponent,
    ModalComponent,
    ModalContentComponent,
    ModalFooterComponent,
    ModalHeadComponent,
    TranslatePipe,
  ],
  template: `
    <app-modal [width]="500" (close)="dismissed.emit()">
      <app-modal-head>{{ heading() | translate }}</app-modal-head>
      <app-modal-content>
        @if (description()) {
          <p>{{ description() | translate }}</p>
        }
        <app-label-input
          appFocusOnInit
          autocomplete="off"
          [label]="label() | translate"
          [valid]="!error()"
          [(ngModel)]="name"
          (enter)="submit()"
        />
        <p class="error" role="alert">{{ error() | translate }}</p>
      </app-modal-content>
      <app-modal-footer>
        <app-button [text]="confirm()" [buttonType]="look" [loading]="isSaving()" (clicked)="submit()" />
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
  /**
   * Empty means valid. A non-empty text marks the field as invalid and fills the alert line, whose
   * minimum height keeps the footer from moving.
   */
  readonly error = input('');
  readonly isSaving = input(false);
  readonly name = model('');
  /**
   * Carries the name just as it was typed: it is not trimmed and may be empty, so the parent has
   * to check it.
   */
  readonly submitted = output<string>();
  readonly dismissed = output<void>();

  protected readonly look = ButtonEnum.ContainedButton;

  protected submit(): void {
    // Enter reaches this method without passing the button, so the check here keeps a second Enter
    // from sending the name twice during a save.
    if (!this.isSaving()) this.submitted.emit(this.name());
  }
}
