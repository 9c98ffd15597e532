import { Injectable, inject } from '@angular/core';
import { clipboardItem, writeToClipboard } from '@base/clipboard';
import { injectCopy } from '@core/dialogs/inject-copy';
import type { Message } from '@core/models/chats/message';
import { firstValueFrom } from 'rxjs';
import { MessageMarkupService } from '../text/message-markup.service';
import { hasMarks } from '../text/parser.service';
import { wordsOf } from './message-content';

/** Takes a message's text out of the client: formatted for programs that can show it, and in plain words. */
@Injectable({ providedIn: 'root' })
export class MessageCopyService {
  private readonly markup = inject(MessageMarkupService);
  private readonly copy = injectCopy('dashboard.chats.chat.chatMessage.copied.success');

  async copyMessage(message: Message): Promise<void> {
    await this.copy(this.formsOf(message, true));
  }

  /** Without a notice: a phone confirms the copy by itself. */
  async copyWords(message: Message): Promise<void> {
    await writeToClipboard(this.formsOf(message, false));
  }

  private formsOf(message: Message, isFormatted: boolean): ClipboardItem | string {
    const shown = { text: wordsOf(message), metaInfo: message.metaInfo };
    if (!hasMarks(shown.text)) return shown.text;
    return clipboardItem({
      ...(isFormatted && { 'text/html': firstValueFrom(this.markup.render(shown)) }),
      'text/plain': firstValueFrom(this.markup.words(shown)),
    });
  }
}
