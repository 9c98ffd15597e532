import { ChangeDetectionStrategy, Component, inject, input, output, signal } from '@angular/core';
import { Router } from '@angular/router';
import { ChannelsService } from '@api/channels/channels.service';
import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import type { Chat } from '@core/models/chats/chat';
import { IconComponent } from '@kit/icon/icon.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { ChatService } from '@messaging/chats/chat.service';

/** Asks before a channel is left, or deleted for everybody. */
@Component({
  selector: 'app-part-from-channel-modal',
  imports: [DIALOG_PARTS, IconComponent],
  template: `
    <app-modal [width]="500" (close)="closed.emit()">
      <app-modal-head>{{
        (way() === 'leave'
          ? 'dashboard.chats.chatHead.leaveChannelModal.title'
          : 'dashboard.chats.sidebar.chatInfo.deleteModal.title'
        ) | translate
      }}</app-modal-head>
      <app-modal-content>
        @if (way() === 'leave') {
          <p>
            {{ 'dashboard.chats.chatHead.leaveChannelModal.description.1' | translate
            }}<bdi
              ><b>#{{ chat().name }}</b></bdi
            >{{ 'dashboard.chats.chatHead.leaveChannelModal.description.2' | translate }}
          </p>
        } @else {
          <p>
            {{
              'dashboard.chats.sidebar.chatInfo.deleteModal.description'
                | translate: { channelName: chat().name }
            }}
          </p>
          <p>
            <b>{{ 'dashboard.chats.sidebar.chatInfo.deleteModal.description2' | translate }}</b>
          </p>
        }
      </app-modal-content>
      <app-modal-footer>
        @if (way() === 'delete') {
          <app-button
            text="dashboard.chats.sidebar.chatInfo.deleteModal.cancelButton"
            buttonType="textButton"
            (clicked)="closed.emit()"
          />
        }
        <app-button
          class="danger"
          [text]="
            way() === 'leave'
              ? 'dashboard.chats.chatHead.leaveChannelModal.button'
              : 'dashboard.chats.sidebar.chatInfo.deleteModal.okButton'
          "
          buttonType="containedButton"
          [loading]="isRunning()"
          (clicked)="part()"
          ><app-icon [icon]="way() === 'leave' ? 'signOut' : 'trash'"
        /></app-button>
      </app-modal-footer>
    </app-modal>
  `,
  styles: `
    app-modal-content {
      white-space: normal;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class PartFromChannelModalComponent {
  readonly way = input.required<'leave' | 'delete'>();
  readonly chat = input.required<Chat>();
  readonly closed = output<void>();
  private readonly channels = inject(ChannelsService);
  private readonly chats = inject(ChatService);
  private readonly dialogs = inject(GlobalDialogMessageService);
  private readonly router = inject(Router);

  protected readonly isRunning = signal(false);

  protected part(): void {
    if (this.isRunning()) return;
    const chat = this.chat();
    this.isRunning.set(true);
    this.channels[this.way()](chat.id).subscribe((result) => {
      this.isRunning.set(false);
      if (result !== true) return this.dialogs.showToastError(GlobalErrorKey.GeneralRequestError);
      const isOpen = this.chats.isActiveChat(chat);
      this.chats.removeChat(chat);
      if (isOpen) void this.router.navigateByUrl('/chats');
      this.closed.emit();
    });
  }
}
