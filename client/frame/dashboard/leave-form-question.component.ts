/*
 * Asks one question in a modal and hands the answer to its parent through two outputs, one for
 * each button. It does not navigate, discard input or close itself, so the parent has to act on
 * the answer and take the component off the page.
 */
import { ChangeDetectionStrategy, Component, output } from '@angular/core';
import { ButtonEnum } from '@kit/button/button-styles';
import { ButtonComponent } from '@kit/button/button.component';
import { ModalContentComponent, ModalFooterComponent } from '@kit/modal/modal-slots.component';
import { ModalComponent } from '@kit/modal/modal.component';
import { TranslatePipe } from '@ngx-translate/core';

/** Asks before a click on a desktop notice throws away what is typed into a form. */
@Component({
  selector: 'app-leave-form-question',
  imports: [ButtonComponent, ModalComponent, ModalContentComponent, ModalFooterComponent, TranslatePipe],
  template: `
    <app-modal [allowClose]="false" [centerVertically]="true">
      <app-modal-content>{{ 'dashboard.navigateAwayFromForm' | translate }}</app-modal-content>
      <app-modal-footer>
        <app-button
          type="button"
          text="dashboard.navigateAwayFromForm.deny"
          [buttonType]="looks.TextButton"
          (clicked)="stay.emit()"
        />
        <app-button
          type="button"
          text="dashboard.navigateAwayFromForm.confirm"
          [buttonType]="looks.ContainedButton"
          (clicked)="leave.emit()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class LeaveFormQuestionComponent {
  /**
   * Carries no value, as does `leave`: which of the two fires is the whole answer.
   */
  readonly stay = output<void>();
  readonly leave = output<void>();
  /**
   * A template reaches members of its class but not imports, so the enum needs a field.
   */
  protected readonly looks = ButtonEnum;
}
