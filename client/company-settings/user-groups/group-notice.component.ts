import { ChangeDetectionStrategy, Component, computed, input, output } from '@angular/core';
import { NO_ANSWER } from '@core/request/api-error';
import { ButtonEnum } from '@kit/button/button-styles';
import { ButtonComponent } from '@kit/button/button.component';
import {
  ModalContentComponent,
  ModalFooterComponent,
  ModalHeadComponent,
} from '@kit/modal/modal-slots.component';
import { ModalComponent } from '@kit/modal/modal.component';
import { TranslatePipe } from '@ngx-translate/core';
import type { SaveOutcome } from './group-draft';

const TEXTS = 'dashboard.companySettings.userGroups.wizard';

/** Says how saving a contact group went. */
@Component({
  selector: 'app-group-notice',
  imports: [
    ButtonComponent,
    ModalComponent,
    ModalContentComponent,
    ModalFooterComponent,
    ModalHeadComponent,
    TranslatePipe,
  ],
  template: `
    <app-modal [width]="400" [hideCloseBtn]="true" (close)="closed.emit()" (enter)="closed.emit()">
      <app-modal-head
        ><bdi>{{ name() }}</bdi></app-modal-head
      >
      <app-modal-content>{{ texts().message | translate: { userGroupName: name() } }}</app-modal-content>
      <app-modal-footer>
        <app-button [text]="texts().button" [buttonType]="looks.ContainedButton" (clicked)="closed.emit()" />
      </app-modal-footer>
    </app-modal>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class GroupNoticeComponent {
  readonly outcome = input.required<SaveOutcome>();
  readonly name = input.required<string>();
  readonly closed = output<void>();

  protected readonly looks = ButtonEnum;
  protected readonly texts = computed(() => {
    const outcome = this.outcome();
    return outcome === 'saved'
      ? { message: `${TEXTS}.finish.description`, button: `${TEXTS}.finish.button` }
      : {
          message: outcome === 'unanswered' ? NO_ANSWER : `${TEXTS}.${outcome}`,
          button: `${TEXTS}.exists.button`,
        };
  });
}
