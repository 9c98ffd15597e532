import { Injectable, inject, signal } from '@angular/core';
import { TranslateServiceApi } from '@api/messages/translate-api.service';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { type Message, MessageTextStyle } from '@core/models/chats/message';
import { firstValueFrom } from 'rxjs';
import { setting, translation } from '../history/message-changes';
import { MessageChangesService } from '../history/message-changes.service';
import { ParserService } from '../text/parser.service';

/** Shows a message in the user's language. The translation stays on the message's record. */
@Injectable({ providedIn: 'root' })
export class MessageTranslationService {
  private readonly api = inject(TranslateServiceApi);
  private readonly parser = inject(ParserService);
  private readonly changes = inject(MessageChangesService);
  private readonly dialogs = inject(GlobalDialogMessageService);

  private readonly runningIds = signal<readonly number[]>([]);

  isTranslating({ id }: Message): boolean {
    return this.runningIds().includes(id);
  }

  async translate(message: Message): Promise<void> {
    if (message.translated || this.isTranslating(message)) return;
    const translated = message.translatedText ?? (await this.request(message));
    if (translated) return this.changes.publish(translation(message, translated));
    this.dialogs
      .showToastWithHtml(DialogMessageKind.error, 'dashboard.chats.chat.translateFailed')
      .subscribe();
  }

  showOriginal({ id }: Message): void {
    this.changes.publish(setting(id, { translated: false }));
  }

  private async request({ id, text, metaInfo }: Message): Promise<string | null> {
    this.runningIds.update((ids) => [...ids, id]);
    const isStyled = metaInfo?.style === MessageTextStyle.Markdown;
    const plain = isStyled ? await firstValueFrom(this.parser.parseMarkdown(text, true)) : text;
    const answer = await firstValueFrom(this.api.translate(plain ?? text));
    this.runningIds.update((ids) => ids.filter((other) => other !== id));
    return typeof answer === 'string' ? answer : null;
  }
}
