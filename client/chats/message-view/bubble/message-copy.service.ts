import { Injectable, inject } from '@angular/core';
import { writeToClipboard } from '@base/clipboard';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import type { Message } from '@core/models/chats/message';
import { TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { MessageMarkupService } from '../text/message-markup.service';
import { ParserService } from '../text/parser.service';

/** Takes a message's text out of the client: formatted for programs that can show it, and as it was written. */
@Injectable({ providedIn: 'root' })
export class MessageCopyService {
  private readonly parser = inject(ParserService);
  private readonly markup = inject(MessageMarkupService);
  private readonly dialogs = inject(GlobalDialogMessageService);
  private readonly translate = inject(TranslateService);

  async copyMessage(message: Message): Promise<void> {
    const { text } = message;
    const isStyled = await this.parser.isMessageMarkdownStyled(text);
    if (!(await writeToClipboard(isStyled ? await this.styledItem(message) : text))) return;
    const copied = this.translate.instant('dashboard.chats.chat.chatMessage.copied.success') as string;
    this.dialogs.showToast(DialogMessageKind.success, copied).subscribe();
  }

  private async styledItem(message: Message): Promise<ClipboardItem> {
    const html = await firstValueFrom(this.markup.render(message));
    const forms = { 'text/html': html, 'text/plain': message.text };
    return new ClipboardItem(
      Object.fromEntries(Object.entries(forms).map(([type, form]) => [type, new Blob([form], { type })])),
    );
  }
}
