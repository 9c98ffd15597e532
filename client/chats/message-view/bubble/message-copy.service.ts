import { Injectable, inject } from '@angular/core';
import { writeToClipboard } from '@base/clipboard';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import type { Message } from '@core/models/message';
import { TranslateService } from '@ngx-translate/core';

/** Takes a message's text out of the client. */
@Injectable({ providedIn: 'root' })
export class MessageCopyService {
  private readonly dialogs = inject(GlobalDialogMessageService);
  private readonly translate = inject(TranslateService);

  async copyMessage({ text }: Message): Promise<void> {
    if (!(await writeToClipboard(text))) return;
    const copied = this.translate.instant('dashboard.chats.chat.chatMessage.copied.success') as string;
    this.dialogs.showToast(DialogMessageKind.success, copied).subscribe();
  }
}
