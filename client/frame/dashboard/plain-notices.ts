import { inject, Injector } from '@angular/core';
import { MessageNoticeService } from '@messaging/notifications/message-notice.service';
import { firstValueFrom } from 'rxjs';

/** Desktop notices show formatted text without its marks, also while the chats were never opened. */
export function keepMarksOutOfNotices(): void {
  const injector = inject(Injector);
  inject(MessageNoticeService).toPlainText = async (text) => {
    const { ParserService, hasMarks } = await import('@chats/entries/parser');
    return hasMarks(text) ? firstValueFrom(injector.get(ParserService).parseMarkdown(text, true)) : text;
  };
}
