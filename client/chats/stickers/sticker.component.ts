import { ChangeDetectionStrategy, Component, computed, inject, input, type Signal } from '@angular/core';
import { type Message, MessageTypeEnum } from '@core/models/chats/message';
import { TranslatePipe } from '@ngx-translate/core';

import { StickerService } from './sticker.service';

/** Whether the catalogue knows a message's sticker. Undefined for other messages, and until it has answered. */
export function injectStickerAvailable(message: Signal<Message>): Signal<boolean | undefined> {
  const stickers = inject(StickerService);
  return computed(() => {
    const { type, text, deleted, decrypted } = message();
    return type === MessageTypeEnum.Sticker && decrypted && !deleted
      ? stickers.isStickerAvailable(text)
      : undefined;
  });
}

export const unsupportedNotice = 'dashboard.chats.chat.unsupportedType';

/** The picture of one sticker, which the sticker style sheet gives to its class. */
@Component({
  selector: 'app-sticker',
  imports: [TranslatePipe],
  template: `
    @if (sticker(); as id) {
      <span
        role="img"
        [class]="'sticker-' + id"
        [attr.aria-label]="('dashboard.chats.chat.chatAnswer.sticker' | translate) + ' ' + id"
      ></span>
    }
  `,
  styles: `
    :host {
      display: inline-flex;
      print-color-adjust: exact;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class StickerComponent {
  /** The sticker's id. */
  readonly sticker = input<string | null>();
}
