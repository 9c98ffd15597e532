import { DestroyRef, inject, Injectable } from '@angular/core';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { UnsentMessagesService } from '../sending/unsent-messages.service';
import { ChatService } from './chat.service';

interface Writing {
  chat: () => Chat | null | undefined;
  text: () => string;
}

/** What the user wrote for a channel, and could not send, is shown once more when the channel or the membership goes. */
@Injectable({ providedIn: 'root' })
export class ReturnedTextService {
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly chats = inject(ChatService);
  private readonly unsent = inject(UnsentMessagesService);
  /** In whatever is open and takes text for a chat. */
  readonly writings = new Set<Writing>();

  /** Call it while the channel still shows. */
  async returnFrom(id: number, reason: 'channelGone' | 'membershipLost'): Promise<void> {
    const channel = this.chats.findChat(id, ChatTypeEnum.Channel);
    if (!channel) return;
    const unsent = this.unsent.of(channel);
    const written = [...this.writings].filter(({ chat }) => channel.is(chat()));
    const texts = [
      ...unsent.flatMap(({ text, lostFiles }) => [text, ...lostFiles]),
      ...written.map(({ text }) => text()),
    ].filter((text) => text.trim());
    if (!texts.length) return;
    await this.messages.showNotice(
      DialogMessageKind.info,
      `dashboard.chats.returnedText.${reason}`,
      'dashboard.chats.returnedText.message',
      { name: channel.name, text: texts.join('\n') },
    );
    for (const message of unsent) this.unsent.forget(message);
  }
}

/** For whatever takes text for a chat. */
export function returnTextOfGoneChannel(chat: Writing['chat'], text: Writing['text']): void {
  const { writings } = inject(ReturnedTextService);
  const writing = { chat, text };
  writings.add(writing);
  inject(DestroyRef).onDestroy(() => writings.delete(writing));
}
