/*
 * Puts the form for a new channel into a titled dialog behind a redirection guard and reports
 * through one output that it should go.
 */
import { ChangeDetectionStrategy, Component, output } from '@angular/core';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { CreateChannelComponent } from './create-channel.component';

@Component({
  selector: 'app-create-channel-modal',
  imports: [CreateChannelComponent, DIALOG_PARTS, FormRedirectionGuardComponent],
  template: `
    <app-form-redirection-guard [visible]="true" (visibleChange)="closed.emit()">
      <app-modal [width]="756" [centerVertically]="true" (close)="closed.emit()">
        <app-modal-head>{{
          'dashboard.chats.chatList.createChannelModal.createChannel.title' | translate
        }}</app-modal-head>
        <app-modal-content><app-create-channel (onClose)="closed.emit()" /></app-modal-content>
      </app-modal>
    </app-form-redirection-guard>
  `,
  styles: `
    app-modal-content {
      display: flex;
      flex-direction: column;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CreateChannelModalComponent {
  /**
   * The guard, the dialog's own closing and the form inside all end here. The guard's visibility
   * is fixed to true, so the parent has to remove this component when the event arrives; nothing
   * here hides it.
   */
  readonly closed = output<void>();
}
