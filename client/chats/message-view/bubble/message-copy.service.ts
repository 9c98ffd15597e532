import { Injectable, inject } from '@angular/core';
import { injectCopy } from '@core/dialogs/inject-copy';
import type { Message } from '@core/models/chats/message';
import { firstValueFrom } from 'rxjs';
import { MessageMarkupService } from '../text/message-markup.service';
import { ParserService } from '../text/parser.service';

/** Takes a message's text out of the client: formatted for programs that can show it, and as it was written. */
@Injectable({ providedIn: 'root' })
export class MessageCopyService {
  private readonly parser = inject(ParserService);
  private readonly markup = inject(MessageMarkupService);
  private readonly copy = injectCopy('dashboard.chats.chat.chatMessage.copied.success');

  async copyMessage(message: Message): Promise<void> {
    const { text } = message;
    const isStyled = await this.parser.isMessageMarkdownStyled(text);
    await this.copy(isStyled ? await this.styledItem(message) : text);
  }

  private async styledItem(message: Message): Promise<ClipboardItem> {
    const html = await firstValueFrom(this.markup.render(message));
    const forms = { 'text/html': html, 'text/plain': message.text };
    return new ClipboardItem(
      Object.fromEntries(Object.entries(forms).map(([type, form]) => [type, new Blob([form], { type })])),
    );
  }
}
