/*
 * Tells the user in a small dialog, headed by the group's name, how a save ended, and emits when
 * the dialog is closed or confirmed.
 */
import { ChangeDetectionStrategy, Component, computed, input, output } from '@angular/core';
import { NO_ANSWER } from '@core/request/api-error';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import type { SaveOutcome } from './group-draft';

const TEXTS = 'dashboard.companySettings.userGroups.wizard';

/** Says how saving a contact group went. */
@Component({
  selector: 'app-group-notice',
  imports: [DIALOG_PARTS],
  template: `
    <app-modal [width]="400" [hideCloseBtn]="true" (close)="closed.emit()" (enter)="closed.emit()">
      <app-modal-head
        ><bdi>{{ name() }}</bdi></app-modal-head
      >
      <app-modal-content>{{ texts().message | translate: { userGroupName: name() } }}</app-modal-content>
      <app-modal-footer>
        <app-button [text]="texts().button" buttonType="containedButton" (clicked)="closed.emit()" />
      </app-modal-footer>
    </app-modal>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class GroupNoticeComponent {
  readonly outcome = input.required<SaveOutcome>();
  readonly name = input.required<string>();
  readonly closed = output<void>();

  /**
   * Three outcomes have texts of their own. Any other is itself the last part of the key, so
   * `channelExists` gives the wizard's text of that name. A new member of `SaveOutcome` therefore
   * needs a translation under its own name or a branch here.
   */
  protected readonly texts = computed(() => {
    const outcome = this.outcome();
    // Shared by all outcomes except `saved`.
    const button = `${TEXTS}.exists.button`;
    if (outcome === 'saved')
      return { message: `${TEXTS}.finish.description`, button: `${TEXTS}.finish.button` };
    if (outcome === 'unanswered') return { message: NO_ANSWER, button };
    if (outcome === 'gone') return { message: 'sharedEdits.gone', button };
    return { message: `${TEXTS}.${outcome}`, button };
  });
}
