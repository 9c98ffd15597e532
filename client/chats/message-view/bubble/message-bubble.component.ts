import { ChangeDetectionStrategy, Component, computed, effect, inject, input, output } from '@angular/core';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { type Message, MessageTypeEnum } from '@core/models/chats/message';
import type { CloudFile } from '@core/models/files/cloud-file';
import { TolvarinService } from '@core/session/tolvarin.service';
import { OnDoubleClickEnum } from '@core/session/ui-settings';
import { ChatMessageFileComponent } from '@files/entries/file-bubble';
import { DoubleClickHandlerDirective } from '@kit/directives/double-click-handler.directive';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { IconComponent } from '@kit/icon/icon.component';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import { MessageService } from '@api/messages/message.service';
import { TranslatePipe } from '@ngx-translate/core';
import {
  injectStickerAvailable,
  StickerComponent,
  unsupportedNotice,
} from '../../stickers/sticker.component';
import { MessageActionsService } from '../actions/message-actions.service';
import { MessageFilesService } from '../actions/message-files.service';
import { hasManyWriters, mayAnswer, takesPart } from '../actions/message-rights';
import { MessageSelectionService } from '../actions/message-selection.service';
import { MessageTranslationService } from '../actions/message-translation.service';
import { LinkCardComponent } from '../links/link-card.component';
import { LinkPreviewService } from '../links/link-preview.service';
import { MessageLocationComponent } from '../locations/message-location.component';
import { ChatMessageTextDirective } from '../text/chat-message-text.directive';
import { MessageMarkupService } from '../text/message-markup.service';
import { ChatAnswerPreviewComponent } from './chat-answer-preview.component';
import { filesOf, lineOf, mayResend, noticeOf, placeOf, startsRightToLeft, wordsOf } from './message-content';
import { QuotedMessagesService } from './quoted-messages.service';

/** Two clicks on one of these are meant for it, not for the message. */
const CONTROLS = 'a, button, [role=button], app-mapbox, app-chat-message-file';

/**
 * What a message holds, wherever it is shown. A surface puts around it what it needs besides: a picture, a menu, a
 * selection. Whoever shows it keeps its record up to date.
 */
@Component({
  selector: 'app-message-bubble',
  imports: [
    ChatAnswerPreviewComponent,
    ChatMessageFileComponent,
    ChatMessageTextDirective,
    FormatDatePipe,
    IconComponent,
    LinkCardComponent,
    MessageLocationComponent,
    StickerComponent,
    TranslatePipe,
  ],
  hostDirectives: [DoubleClickHandlerDirective],
  templateUrl: './message-bubble.component.html',
  styleUrls: ['./message-bubble.component.css', './bubble-cards.css', './sticker-bubble.css'],
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    '[class.own-message]': 'message().ownMessage',
    '[class.failed]': 'message().sendingError',
    '[class.reads-leftwards]': 'isRightToLeft()',
    '[class.sticker]': 'stickerAvailable()',
    '[class.time-below]': '!!highlightedText() || isLastLineReversed()',
    '[style.--meta]': 'metaIcons()',
    '[attr.data-sender]': 'unseenSender()',
  },
})
export class MessageBubbleComponent {
  readonly message = input.required<Message>();
  /** None for a message to a broadcast list. */
  readonly chat = input<Chat | null>(null);
  /** Continues the message before it, of the same sender. */
  readonly belongsTogether = input(false);
  /** Sender and time stand above the bubble. */
  readonly hasHead = input(false);
  /** In a hit of the search: what was searched. */
  readonly highlightedText = input('');
  /** A click on the text opens the message in its chat. */
  readonly jumpTo = input(false);
  /** On paper: no controls, and still maps. */
  readonly printMode = input(false);
  readonly onAnswer = output<Message>();
  readonly onOpenPreview = output<CloudFile>();
  /** The user wants a message sent again that did not get out. */
  readonly onResend = output<Message>();
  private readonly quotes = inject(QuotedMessagesService);
  protected readonly actions = inject(MessageActionsService);
  private readonly selection = inject(MessageSelectionService);
  private readonly translations = inject(MessageTranslationService);
  private readonly markup = inject(MessageMarkupService);
  private readonly fileActions = inject(MessageFilesService);
  private readonly showLinks = inject(LinkPreviewService).isLinkPreviewAllowedAndTurnedOn();
  private readonly session = inject(TolvarinService);
  private readonly messages = inject(MessageService);

  protected readonly text = computed(() => wordsOf(this.message()));
  /** Most texts need no markup, for each piece of which the sanitiser builds two documents. */
  protected readonly plainText = computed(() => {
    const text = this.text();
    if (!text || this.highlightedText() || this.jumpTo()) return null;
    return this.markup.withoutMarkup({ text, metaInfo: this.message().metaInfo });
  });
  protected readonly files = computed(() => filesOf(this.message()));
  protected readonly place = computed(() => placeOf(this.message()));
  /** A live location is ended here, whether or not its place can be read. */
  protected readonly showsPlace = computed(() => {
    const { type, deleted } = this.message();
    return !!this.place() || (type === MessageTypeEnum.LiveLocation && !deleted);
  });
  protected readonly stickerAvailable = injectStickerAvailable(this.message);
  protected readonly line = computed(() =>
    this.showsPlace() || this.stickerAvailable() !== undefined ? null : lineOf(this.message()),
  );
  protected readonly links = computed(() =>
    this.showLinks && !this.highlightedText() && !this.message().deleted ? this.message().links : [],
  );
  protected readonly notice = computed(() =>
    this.stickerAvailable() === false ? unsupportedNotice : noticeOf(this.message()),
  );
  protected readonly lostFile = computed(() => {
    const message = this.message();
    return message.hasFileAttached && !message.files.length && !this.notice();
  });
  protected readonly isRightToLeft = computed(() => startsRightToLeft(this.text()));
  /** The last line begins where the time would stand. */
  protected readonly isLastLineReversed = computed(
    () => startsRightToLeft(this.text().trimEnd().split('\n').at(-1)!) !== this.isRightToLeft(),
  );
  private readonly answeredHash = computed(() => {
    const { replyTo, deleted } = this.message();
    return deleted ? undefined : replyTo?.messageHash;
  });
  /** undefined while it is being fetched: its room is kept. */
  protected readonly answerOnMessage = computed(() => {
    const hash = this.answeredHash();
    return hash ? this.quotes.select(hash)() : null;
  });

  protected readonly senderName = computed(() => {
    const { firstName, lastName } = this.message().sender;
    return `${firstName} ${lastName}`;
  });
  protected readonly showsSender = computed(
    () =>
      // On paper, no side of the page tells who the reader is.
      (this.printMode() || (hasManyWriters(this.chat()) && !this.message().ownMessage)) &&
      !this.belongsTogether() &&
      !this.highlightedText(),
  );
  /** For screen readers, which have no picture or side to tell by. */
  protected readonly unseenSender = computed(() =>
    this.showsSender() || this.highlightedText() || this.hasHead() ? null : this.senderName(),
  );
  protected readonly hitIcon = computed(() => {
    if (this.message().chat?.type !== ChatTypeEnum.Channel) return null;
    return this.chat()?.groupId ? IconBaseEnum.Group : IconBaseEnum.Hash;
  });

  /** The state of the user's own message. */
  protected readonly progress = computed(() => {
    const { ownMessage, newMessage, sendingError, seenByOthers } = this.message();
    if (!this.chat() || sendingError) return null;
    if (newMessage) return { icon: IconBaseEnum.MoreHorizontal, text: 'dashboard.chats.chat.sending' };
    if (!ownMessage) return null;
    return seenByOthers
      ? { icon: IconBaseEnum.DoneAll, text: 'dashboard.chats.chat.seen' }
      : { icon: IconBaseEnum.Done, text: 'dashboard.chats.chat.sent' };
  });
  protected readonly mayResend = computed(() => mayResend(this.message()));
  /** The text's last line keeps room for so many icons and the time. */
  protected readonly metaIcons = computed(() => {
    const { translated, location, flagged, deleted } = this.message();
    const marks = [translated, location, flagged && !deleted, this.mayResend(), this.progress()];
    return marks.filter(Boolean).length;
  });
  protected readonly isTranslating = computed(() => this.translations.isTranslating(this.message()));
  protected readonly opensLikesList = computed(() => !this.printMode() && this.selection.showsReactions);

  constructor() {
    effect(() => {
      const hash = this.answeredHash();
      const chat = this.chat();
      if (hash && chat) this.quotes.load(hash, chat);
    });
    inject(DoubleClickHandlerDirective).doubleClicked.subscribe((event) => this.onDoubleClickMsg(event));
  }

  protected save(file: CloudFile): void {
    this.fileActions.save(file, this.chat(), true);
  }

  protected clickText(event: Event): void {
    if (this.jumpTo()) this.showInChat(this.message(), event);
  }

  protected showInChat(message: Message, event: Event): void {
    if (!(event.target as Element).closest('a')) this.messages.showMessageInChat(message);
  }

  private onDoubleClickMsg({ target }: MouseEvent): void {
    const message = this.message();
    if (!message.id || message.deleted || (target as Element).closest(CONTROLS)) return;
    const action = this.session.onMsgDoubleClick;
    if (action === OnDoubleClickEnum.Like && takesPart(this.chat()))
      void (message.liked ? this.actions.unlike(message) : this.actions.like(message));
    else if (action === OnDoubleClickEnum.Answer && !noticeOf(message) && mayAnswer(message, this.chat()))
      this.onAnswer.emit(message);
  }
}
