import {
  ChangeDetectionStrategy,
  ChangeDetectorRef,
  Component,
  computed,
  effect,
  inject,
  input,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { IconComponent } from '@kit/icon/icon.component';
import { MenuItemComponent } from '@kit/menu/menu-item.component';
import { MenuComponent } from '@kit/menu/menu.component';
import { MenuToOpenEnum } from '@kit/menu/menu.service';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import { MessageService } from '@api/messages/message.service';
import { TranslatePipe } from '@ngx-translate/core';
import { ChatMessageTextDirective } from '../text/chat-message-text.directive';
import { ChatAnswerPreviewComponent } from './chat-answer-preview.component';
import {
  hasLostContent,
  isUnreadable,
  linesOf,
  noticeOf,
  startsRightToLeft,
  wordsOf,
} from './message-content';
import { MessageCopyService } from './message-copy.service';
import { QuotedMessagesService } from './quoted-messages.service';

/** One message as a bubble. It knows nothing of the list around it: whoever shows it keeps its record up to date. */
@Component({
  selector: 'app-chat-message',
  imports: [
    ChatAnswerPreviewComponent,
    ChatMessageTextDirective,
    FormatDatePipe,
    IconComponent,
    MenuComponent,
    MenuItemComponent,
    ProfileImageComponent,
    TranslatePipe,
  ],
  templateUrl: './chat-message.component.html',
  styleUrl: './chat-message.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    '[class.own-message]': 'message().ownMessage',
    '[class.belongs-together]': 'belongsTogether()',
    '[class.show-full-date]': 'showFullDate()',
    '[class.failed]': 'message().sendingError',
  },
})
export class ChatMessageComponent {
  readonly message = input.required<Message>();
  readonly chat = input<Chat | null>(null);
  /** Continues the message before it, of the same sender. */
  readonly belongsTogether = input(false);
  /** Without a menu. */
  readonly viewOnly = input(false);
  readonly isBroadcast = input(false);
  /** Without avatar and time. */
  readonly noProfileImg = input(false);
  readonly showFullDate = input(false);
  readonly highlightedText = input('');
  /** As a search hit: its head names sender and chat. */
  readonly globalSearchMessage = input(false);
  /** A click on the text opens the message in its chat. */
  readonly jumpTo = input(false);
  readonly onAnswer = output<Message>();
  /** The user wants a message sent again that did not get out. */
  readonly onResend = output<Message>();
  /** The user gives up a message that did not get out. */
  readonly onDiscard = output<Message>();
  private readonly quotes = inject(QuotedMessagesService);
  private readonly copies = inject(MessageCopyService);
  private readonly messages = inject(MessageService);
  private readonly detector = inject(ChangeDetectorRef);

  protected readonly icons = IconBaseEnum;
  protected readonly text = computed(() => wordsOf(this.message()));
  protected readonly lines = computed(() => linesOf(this.message()));
  protected readonly notice = computed(() => noticeOf(this.message()));
  protected readonly lostFile = computed(() => {
    const message = this.message();
    return message.hasFileAttached && !message.files.length && !this.notice();
  });
  protected readonly alignMetaLeft = computed(() => startsRightToLeft(this.text()));
  private readonly answeredHash = computed(() => {
    const { replyTo, deleted } = this.message();
    return deleted ? undefined : replyTo?.messageHash;
  });
  /** undefined while it is being fetched: its room is kept. */
  protected readonly answerOnMessage = computed(() => {
    const hash = this.answeredHash();
    return hash ? this.quotes.select(hash)() : null;
  });

  /** Besides the user there is more than one person who may have written. */
  private readonly hasManyWriters = computed(() => {
    const chat = this.chat();
    if (!chat) return false;
    // A conversation's members are the others; its count may leave the user out.
    return chat.type === ChatTypeEnum.Channel || chat.userCount > 2 || chat.members.length > 1;
  });
  protected readonly showsSender = computed(
    () =>
      this.hasManyWriters() &&
      !this.message().ownMessage &&
      !this.belongsTogether() &&
      !this.globalSearchMessage(),
  );
  protected readonly hitIcon = computed(() => {
    if (this.message().chat?.type !== ChatTypeEnum.Channel) return null;
    return this.chat()?.groupId ? IconBaseEnum.Group : IconBaseEnum.Hash;
  });

  /** How a message of the user's own fares. */
  protected readonly progress = computed(() => {
    const { ownMessage, newMessage, sendingError, seenByOthers } = this.message();
    if (this.isBroadcast() || sendingError) return null;
    if (newMessage) return { icon: IconBaseEnum.MoreHorizontal, text: 'dashboard.chats.chat.sending' };
    if (!ownMessage) return null;
    return seenByOthers
      ? { icon: IconBaseEnum.DoneAll, text: 'dashboard.chats.chat.seen' }
      : { icon: IconBaseEnum.Done, text: 'dashboard.chats.chat.sent' };
  });
  /** The text's last line keeps room for so many icons and the time. */
  protected readonly metaIcons = computed(() => {
    const { translated, location, flagged, deleted, sendingError } = this.message();
    const marks = [translated, location, flagged && !deleted, sendingError, this.progress()];
    return marks.filter(Boolean).length;
  });

  protected readonly mayAnswer = computed(() => {
    const chat = this.chat();
    if (!chat) return false;
    const { isMember, canWrite } = chat.membership;
    return chat.type === ChatTypeEnum.Conversation || (isMember && canWrite);
  });
  protected readonly hasContextMenu = computed(() => {
    const message = this.message();
    if (this.viewOnly() || message.deleted || isUnreadable(message) || hasLostContent(message)) return false;
    return this.canAnswer() || !!this.text() || message.sendingError;
  });
  /** The server must know a message before another one can answer it. */
  protected readonly canAnswer = computed(() => this.mayAnswer() && !!this.message().id);

  private readonly offersPrivateAnswers = inject(DeveloperToolsService).isFlagEnabled(
    DeveloperFlags.AnswerMsgInPrivate,
  );
  protected readonly showReplyInPrivate = computed(
    () =>
      this.offersPrivateAnswers && this.hasManyWriters() && !this.message().ownMessage && !!this.message().id,
  );

  /** Made when it is opened: most messages never need theirs. */
  protected readonly hasMenu = signal(false);
  private readonly menu = viewChild(MenuComponent);

  constructor() {
    effect(() => {
      const hash = this.answeredHash();
      const chat = this.chat();
      if (hash && chat) this.quotes.load(hash, chat);
    });
  }

  /** Ctrl with a right click leaves the browser's own menu to the user. */
  protected openMenu(event: MouseEvent): void {
    if (!this.hasContextMenu() || event.ctrlKey) return;
    event.preventDefault();
    event.stopPropagation();
    this.hasMenu.set(true);
    this.detector.detectChanges();
    const kind = event.type === 'contextmenu' ? MenuToOpenEnum.ContextMenu : MenuToOpenEnum.AppMenu;
    this.menu()?.openMenu(event.currentTarget as HTMLElement, kind, event);
  }

  protected answerInPrivate(): void {
    this.messages.replyInPrivateMessage$.next(this.message());
  }

  protected copy(): void {
    void this.copies.copyMessage(this.message());
  }

  protected showInChat(message: Message, event: Event): void {
    if (!(event.target as Element).closest('a')) this.messages.showMessageInChat(message);
  }
}
