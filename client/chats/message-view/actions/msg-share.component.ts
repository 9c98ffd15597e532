import { ChangeDetectionStrategy, Component, DestroyRef, inject, input, output, signal } from '@angular/core';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { Chat } from '@core/models/chats/chat';
import { GeoLocation, type Message, MessageTypeEnum } from '@core/models/chats/message';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { OutgoingMessageService } from '@messaging/sending/outgoing-message.service';
import type { ChatTarget } from '@widgets/chat-targets/chat-target';
import { ChatTargetPickerComponent } from '@widgets/chat-targets/chat-target-picker.component';
import { SendToTargetsService } from '@widgets/chat-targets/send-to-targets.service';

/** Sends a message's text or location anew to chosen chats and people. */
@Component({
  selector: 'app-msg-share',
  imports: [ChatTargetPickerComponent, DIALOG_PARTS],
  template: `
    <app-modal [width]="500" (close)="closed.emit()">
      <app-modal-head>{{ 'dashboard.chats.chat.chatUpload.MessageShare' | translate }}</app-modal-head>
      <app-modal-content>
        <app-chat-target-picker
          [attr.inert]="isSending() ? '' : null"
          [failed]="failed()"
          [isDimmed]="dropsLocation"
          [accepts]="accepts"
          [(selected)]="selectedItems"
        />
      </app-modal-content>
      <app-modal-footer>
        <app-button
          text="dashboard.chats.chat.chatUpload.share"
          buttonType="containedButton"
          [disabled]="!selectedItems().length"
          [loading]="isSending()"
          (clicked)="send()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class MsgShareComponent {
  readonly message = input.required<Message>();
  readonly closed = output<void>();
  private readonly outgoingMessages = inject(OutgoingMessageService);
  private readonly sender = inject(SendToTargetsService);
  private readonly notices = inject(GlobalDialogMessageService);
  private readonly lifetime = inject(DestroyRef);

  protected readonly selectedItems = signal<readonly ChatTarget[]>([]);
  protected readonly failed = signal<readonly ChatTarget[]>([]);
  protected readonly isSending = signal(false);

  /** Channels with device encryption carry texts and files only: a location would arrive empty. */
  protected readonly dropsLocation = (target: ChatTarget): boolean =>
    this.message().type === MessageTypeEnum.Location && target instanceof Chat && target.isDeviceEncrypted;

  protected readonly accepts = (target: ChatTarget): boolean => {
    if (!this.dropsLocation(target)) return true;
    this.notices.showToastWithHtml(DialogMessageKind.info, 'dashboard.chats.chat.noLocations').subscribe();
    return false;
  };

  protected async send(): Promise<void> {
    if (this.isSending()) return;
    this.isSending.set(true);
    this.failed.set([]);
    const message = this.message();
    const write = (chat: Chat) => [this.copyFor(message, chat)];
    const failed = await this.sender.send(this.selectedItems(), write, this.lifetime);
    if (this.lifetime.destroyed) return;
    if (!failed.length) return this.closed.emit();
    this.isSending.set(false);
    this.failed.set(failed);
    this.selectedItems.set(failed);
  }

  private copyFor({ text, type, location, metaInfo, ownMessage }: Message, chat: Chat): Message {
    const place =
      type === MessageTypeEnum.Location && location
        ? new GeoLocation().deserialize({ latitude: location.latitude, longitude: location.longitude })
        : null;
    return this.outgoingMessages.createMessage(text, null, chat, {
      type,
      location: place,
      metaInfo,
      isForwarded: !ownMessage,
    });
  }
}
