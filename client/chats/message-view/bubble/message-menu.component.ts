/*
 * Builds the list of actions that fit one message and shows them as a menu. The message, its chat
 * and the active company are read as signals, from which a full table of candidate entries is made
 * and then filtered by each entry's condition. Choosing an entry runs its closure, which hands the
 * work to an injected service. Answering, and discarding a message that failed to send, go to the
 * owner through outputs instead. The owner has to render this component before it can reach the
 * inner menu and open it.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  input,
  output,
  viewChild,
} from '@angular/core';
import { MessageService } from '@api/messages/message.service';
import type { Chat } from '@core/models/chats/chat';
import { type Message, MessageTypeEnum } from '@core/models/chats/message';
import { MarketplaceToolsEnum } from '@base/protocol/companies';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompany } from '@core/store/companies';
import { MenuItemComponent } from '@kit/menu/menu-item.component';
import { MenuComponent } from '@kit/menu/menu.component';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { MessageActionsService } from '../actions/message-actions.service';
import { MessageDeletionService } from '../actions/message-deletion.service';
import { MessageFilesService } from '../actions/message-files.service';
import { hasManyWriters, mayAnswer, mayDelete, takesPart } from '../actions/message-rights';
import { MessageTranslationService } from '../actions/message-translation.service';
import { wordsOf } from './message-content';
import { MessageCopyService } from './message-copy.service';

interface Entry {
  text: string;
  /**
   * Worked out when the table is built, not at the click. An entry that fails it is never
   * rendered, so its action may rely on it.
   */
  when: boolean;
  run: () => unknown;
  danger?: boolean;
}

/** The menu of one message. It exists only while it is open, so whatever takes time belongs to a service. */
@Component({
  selector: 'app-message-menu',
  imports: [MenuComponent, MenuItemComponent, TranslatePipe],
  template: `
    <app-menu (close)="close.emit()">
      @for (entry of entries(); track entry.text) {
        <app-menu-item [class.danger]="entry.danger" (action)="entry.run()">
          {{ entry.text | translate }}
        </app-menu-item>
      }
    </app-menu>
  `,
  styles: ':host { display: none; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class MessageMenuComponent {
  readonly message = input.required<Message>();
  /** None in a broadcast list, whose messages have no likes and bookmarks and are not forwarded. */
  readonly chat = input<Chat | null>(null);
  readonly answer = output<void>();
  /** The user gives up a message that did not get out. */
  readonly discard = output<void>();
  readonly close = output<void>();
  private readonly actions = inject(MessageActionsService);
  private readonly deletions = inject(MessageDeletionService);
  private readonly files = inject(MessageFilesService);
  private readonly translations = inject(MessageTranslationService);
  private readonly copies = inject(MessageCopyService);
  private readonly messages = inject(MessageService);
  private readonly session = inject(TolvarinService);
  private readonly flags = inject(DeveloperToolsService);
  private readonly isMobile = inject(BrowserSupportService).isMobileBrowser;
  private readonly company = inject(Store).selectSignal(selectActiveCompany);

  /**
   * Required, so reading it before the first render throws. ChatMessageComponent therefore runs
   * detectChanges between creating this component and calling openMenu on the result.
   */
  readonly menu = viewChild.required(MenuComponent);
  protected readonly entries = computed(() => this.listEntries().filter(({ when }) => when));

  private listEntries(): Entry[] {
    const { actions, translations } = this;
    const [message, chat] = [this.message(), this.chat()];
    const { liked, flagged, translated, type } = message;
    const isSticker = type === MessageTypeEnum.Sticker;
    // wordsOf gives an empty string for stickers and for deleted or unreadable messages, so
    // translating and copying text drop out for all of these without checks of their own.
    const hasText = !!wordsOf(message);
    // A message without an id can get only the entries that don't depend on this. One with the
    // text "Hi", no files, no like and sendingError set gets info, delete and copyText, and answer
    // if mayAnswer agrees.
    const isStored = !!message.id;
    // The first file that has a download URL, not simply the first file: if only the second of two
    // has one, copy and save act on the second.
    const file = message.files.find(({ downloadUrl }) => downloadUrl);
    const isInChat = isStored && !!chat;
    const isMarkable = isInChat && takesPart(chat);
    const isForwardable = isInChat && type !== MessageTypeEnum.LiveLocation;
    const isTranslatable =
      isStored && hasText && !!this.company()?.hasMarketplaceTool(MarketplaceToolsEnum.TranslateMessages);
    const settings = { company: this.company()?.settings, user: this.session.userInfo?.settings };
    const answersInPrivate = this.flags.isFlagEnabled(DeveloperFlags.AnswerMsgInPrivate);
    // The order here is the order on screen. Info has no condition, so the menu is never empty.
    return [
      { text: 'dashboard.chats.chat.context.unlike', when: liked, run: () => actions.unlike(message) },
      {
        text: 'dashboard.chats.chat.context.like',
        when: isMarkable && !liked,
        run: () => actions.like(message),
      },
      {
        text: 'dashboard.chats.chat.context.answer',
        when: mayAnswer(message, chat),
        run: () => this.answer.emit(),
      },
      {
        text: 'dashboard.chats.chat.context.answer.inPrivate',
        when: answersInPrivate && isStored && hasManyWriters(chat) && !message.ownMessage,
        run: () => this.messages.replyInPrivateMessage$.next(message),
      },
      {
        text: 'dashboard.chats.chat.context.flag',
        when: isMarkable && !flagged && !isSticker,
        run: () => actions.flagMessage(message),
      },
      {
        text: 'dashboard.chats.chat.context.unflag',
        when: isInChat && flagged,
        // Asks for less than flagging does: takesPart is not checked, so a bookmark can still be
        // removed where a new one is not offered.
        run: () => actions.unflagMessage(message),
      },
      { text: 'dashboard.chats.chat.context.info', when: true, run: () => actions.info(message, chat) },
      {
        text: 'dashboard.chats.chat.context.translate',
        when: isTranslatable && !translated,
        run: () => translations.translate(message),
      },
      {
        text: 'dashboard.chats.chat.context.original.text',
        when: isTranslatable && translated,
        run: () => translations.showOriginal(message),
      },
      {
        text: 'dashboard.chats.chat.context.delete',
        when: message.sendingError || mayDelete(message, chat, settings),
        // A failed message gets this entry whatever mayDelete says, and is then given up by the
        // owner; the deletion service is not called for it.
        run: () => (message.sendingError ? this.discard.emit() : this.deletions.delete(message, chat)),
        danger: true,
      },
      {
        text: 'dashboard.chats.chat.context.copy',
        when: !!file && !file.encrypted,
        // The assertion holds because the entry is listed only when a file was found.
        run: () => this.files.copy(file!),
      },
      { text: 'dashboard.chats.chat.context.save', when: !!file, run: () => this.files.save(file!, chat) },
      {
        text: 'dashboard.chats.chat.context.shareMsg',
        when: isForwardable && !!file,
        run: () => actions.forwardFiles(message, chat),
      },
      {
        text: 'dashboard.chats.chat.context.shareMsg',
        when: isForwardable && !message.files.length && !isSticker && !message.webhook,
        // Shares its text key with the entry above, and the template tracks entries by that key.
        // Both never show at once: the one above needs a file, this one needs an empty file list.
        run: () => actions.forward(message),
      },
      {
        text: 'dashboard.chats.chat.context.copyText',
        when: hasText,
        run: () => (this.isMobile ? this.copies.copyWords(message) : this.copies.copyMessage(message)),
      },
    ];
  }
}
