import { inject, Injectable, InjectionToken } from '@angular/core';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { type ChatReference, ChatTypeEnum } from '@core/models/chats/chat';
import { MessageQueueService } from '../sending/message-queue.service';
import { UnsentMessagesService } from '../sending/unsent-messages.service';
import { ChatService } from './chat.service';

/** Each yields what is being written for a chat somewhere. */
export const WRITINGS = new InjectionToken<Set<(chat: ChatReference) => string>>('WRITINGS', {
  factory: () => new Set(),
});

/** What the user wrote for a channel, and could not send, is shown once more when the channel or the membership goes. */
@Injectable({ providedIn: 'root' })
export class ReturnedTextService {
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly chats = inject(ChatService);
  private readonly queue = inject(MessageQueueService);
  private readonly unsent = inject(UnsentMessagesService);
  private readonly writings = inject(WRITINGS);
  /** Channels whose notice waits for the user. */
  private readonly told = new Set<number>();

  /** Call it while the channel still shows. */
  async returnFrom(id: number, reason: 'channelGone' | 'membershipLost'): Promise<void> {
    const channel = { type: ChatTypeEnum.Channel, id } as const;
    const waiting = this.unsent.waitingFor(channel);
    const texts = [
      ...waiting.flatMap(({ message: { text, lostFiles } }) => [text, ...lostFiles]),
      ...[...this.writings].map((textFor) => textFor(channel)),
    ].filter((text) => text.trim());
    if (!texts.length || this.told.has(id)) return;
    this.told.add(id);
    const name = this.chats.findChat(id, channel.type)?.name ?? waiting[0]?.chatName;
    await this.messages.showNotice(
      DialogMessageKind.info,
      `dashboard.chats.returnedText.${reason}`,
      'dashboard.chats.returnedText.message',
      { name, text: texts.join('\n') },
    );
    this.told.delete(id);
    this.queue.giveUp(channel);
  }
}
