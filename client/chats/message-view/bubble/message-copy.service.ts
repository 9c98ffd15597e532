import { Injectable, inject } from '@angular/core';
import { clipboardItem } from '@base/clipboard';
import { injectCopy } from '@core/dialogs/inject-copy';
import type { Message } from '@core/models/chats/message';
import { firstValueFrom } from 'rxjs';
import { MessageMarkupService } from '../text/message-markup.service';
import { hasMarks } from '../text/parser.service';

/** Takes a message's text out of the client: formatted for programs that can show it, and as it was written. */
@Injectable({ providedIn: 'root' })
export class MessageCopyService {
  private readonly markup = inject(MessageMarkupService);
  private readonly copy = injectCopy('dashboard.chats.chat.chatMessage.copied.success');

  async copyMessage(message: Message): Promise<void> {
    const { text } = message;
    if (!hasMarks(text)) return this.copy(text);
    const html = firstValueFrom(this.markup.render(message));
    await this.copy(clipboardItem({ 'text/html': html, 'text/plain': text }));
  }
}
