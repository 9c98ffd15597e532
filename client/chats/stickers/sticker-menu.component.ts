/*
 * Offers the composer's choice between an attachment and a sticker, and turns a picked sticker
 * into a message for the parent to send. The store entries come from the sticker service, sorted
 * by position. Choosing one loads the store dialog and waits for the id it closes with; the id
 * becomes a sticker message for the current chat and leaves through onSend. An attachment is only
 * announced through attach, and the parent does the rest. Changing to another chat closes the open
 * dialogs.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  inject,
  input,
  model,
  output,
} from '@angular/core';
import { type Chat, chatKey } from '@core/models/chats/chat';
import { type Message, MessageTypeEnum } from '@core/models/chats/message';
import { TolvarinService } from '@core/session/tolvarin.service';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { MenuItemComponent } from '@kit/menu/menu-item.component';
import { MenuComponent } from '@kit/menu/menu.component';
import { MenuDirective } from '@kit/menu/menu.directive';
import { injectDialogs } from '@kit/modal/dialogs';
import { OutgoingMessageService } from '@messaging/sending/outgoing-message.service';
import { TranslatePipe } from '@ngx-translate/core';

import { byPosition, StickerService, type StickerStore } from './sticker.service';

/** The composer's plus button in an edition with stickers: an attachment, or a sticker from one of the stores. */
@Component({
  selector: 'app-sticker-menu',
  imports: [IconButtonComponent, MenuComponent, MenuDirective, MenuItemComponent, TranslatePipe],
  template: `
    <app-icon-button hoverText="label.add" icon="add" [appMenu]="menu" />
    <app-menu #menu>
      <app-menu-item [disabled]="!mayAttach()" (action)="attach.emit()">{{
        'dashboard.chats.chat.chatInput.context.upload' | translate
      }}</app-menu-item>
      @for (store of stores(); track store.id) {
        <app-menu-item (action)="openStickerStore(store)">{{
          store.name?.[session.userLanguage] ||
            ('dashboard.chats.chat.chatInput.stickerStore.title' | translate)
        }}</app-menu-item>
      }
    </app-menu>
  `,
  styles: ':host { display: flex; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class StickerMenuComponent {
  readonly chat = input.required<Chat>();
  readonly mayAttach = input(true);
  readonly isStoreOpen = model(false);
  readonly attach = output<void>();
  readonly onSend = output<Message>();
  protected readonly session = inject(TolvarinService);
  private readonly stickers = inject(StickerService);
  private readonly outgoingMessages = inject(OutgoingMessageService);
  private readonly dialogs = injectDialogs();

  /**
   * The first read also starts the catalogue request. The list is empty until the answer sets the
   * service's signal, which makes this compute again.
   */
  protected readonly stores = computed(() => byPosition(this.stickers.getStickerStores().values()));

  constructor() {
    // Reduces the chat to its key, so that a new object for the same chat does not close the
    // store.
    const openChat = computed(() => chatKey(this.chat()));
    effect((onCleanup) => {
      openChat();
      // The cleanup runs before the effect's next run and when the component is destroyed, so
      // dialogs close in both cases, but not on the first run.
      onCleanup(() => this.dialogs.closeAll());
    });
  }

  protected async openStickerStore(store: StickerStore): Promise<void> {
    this.isStoreOpen.set(true);
    const id = await this.dialogs.open(
      () => import('./sticker-store.component').then((m) => m.StickerStoreComponent),
      { store },
    );
    this.isStoreOpen.set(false);
    // Null, from a store closed without a pick, sends nothing.
    if (id)
      this.onSend.emit(
        this.outgoingMessages.createMessage(id, null, this.chat(), { type: MessageTypeEnum.Sticker }),
      );
  }
}
