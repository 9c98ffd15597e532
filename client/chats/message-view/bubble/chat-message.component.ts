import {
  ChangeDetectionStrategy,
  ChangeDetectorRef,
  Component,
  type ElementRef,
  computed,
  effect,
  inject,
  input,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { type Message, MessageTypeEnum } from '@core/models/chats/message';
import type { CloudFile } from '@core/models/files/cloud-file';
import { TolvarinService } from '@core/session/tolvarin.service';
import { OnDoubleClickEnum } from '@core/session/ui-settings';
import { ChatMessageFileComponent } from '@files/entries/file-bubble';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { DoubleClickHandlerDirective } from '@kit/directives/double-click-handler.directive';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { IconComponent } from '@kit/icon/icon.component';
import { MenuToOpenEnum } from '@kit/menu/menu.service';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import { MessageService } from '@api/messages/message.service';
import { TouchHandlerDirective } from '@kit/directives/touch-handler.directive';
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
import { messageKey } from '../history/loaded-messages';
import { LinkCardComponent } from '../links/link-card.component';
import { LinkPreviewService } from '../links/link-preview.service';
import { MessageLocationComponent } from '../locations/message-location.component';
import { ChatMessageTextDirective } from '../text/chat-message-text.directive';
import { MessageMarkupService } from '../text/message-markup.service';
import { ChatAnswerPreviewComponent } from './chat-answer-preview.component';
import {
  filesOf,
  hasLostContent,
  isUnreadable,
  lineOf,
  noticeOf,
  placeOf,
  startsRightToLeft,
  wordsOf,
} from './message-content';
import { MessageMenuComponent } from './message-menu.component';
import { QuotedMessagesService } from './quoted-messages.service';

/** Two clicks on one of these are meant for it, not for the message. */
const CONTROLS = 'a, button, [role=button], app-mapbox, app-chat-message-file';

/** One message as a bubble. It knows nothing of the list around it: whoever shows it keeps its record up to date. */
@Component({
  selector: 'app-chat-message',
  imports: [
    ChatAnswerPreviewComponent,
    ChatMessageFileComponent,
    ChatMessageTextDirective,
    DoubleClickHandlerDirective,
    FormatDatePipe,
    IconComponent,
    LinkCardComponent,
    MessageLocationComponent,
    MessageMenuComponent,
    ProfileImageComponent,
    StickerComponent,
    TouchHandlerDirective,
    TranslatePipe,
  ],
  templateUrl: './chat-message.component.html',
  styleUrls: [
    './chat-message.component.css',
    './bubble-cards.css',
    './bubble-modes.css',
    './sticker-bubble.css',
  ],
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    '[class.own-message]': 'message().ownMessage',
    '[class.belongs-together]': 'belongsTogether()',
    '[class.show-full-date]': 'showFullDate()',
    '[class.failed]': 'message().sendingError',
    '[class.selected]': 'selected()',
    '[class.select-mode]': 'selectMode()',
    '[class.in-panel]': 'inPanel()',
    '[class.print-mode]': 'printMode()',
    '(click)': 'click()',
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
  /** On paper: no controls, still maps, and no page break inside. */
  readonly printMode = input(false);
  /** In a narrow panel: the bubble takes the full width, with its likes inside. */
  readonly inPanel = input(false);
  /** A click anywhere in the row selects the message for the right sidebar. */
  readonly selectMode = input(false);
  readonly selectedMessage = input<Message | null>(null);
  readonly onAnswer = output<Message>();
  readonly onOpenPreview = output<CloudFile>();
  /** The user wants a message sent again that did not get out. */
  readonly onResend = output<Message>();
  /** The user gives up a message that did not get out. */
  readonly onDiscard = output<Message>();
  private readonly quotes = inject(QuotedMessagesService);
  protected readonly actions = inject(MessageActionsService);
  private readonly selection = inject(MessageSelectionService);
  private readonly translations = inject(MessageTranslationService);
  private readonly markup = inject(MessageMarkupService);
  private readonly fileActions = inject(MessageFilesService);
  private readonly showLinks = inject(LinkPreviewService).isLinkPreviewAllowedAndTurnedOn();
  private readonly session = inject(TolvarinService);
  private readonly messages = inject(MessageService);
  private readonly detector = inject(ChangeDetectorRef);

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
    this.showLinks && !this.globalSearchMessage() && !this.message().deleted ? this.message().links : [],
  );
  protected readonly notice = computed(() =>
    this.stickerAvailable() === false ? unsupportedNotice : noticeOf(this.message()),
  );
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

  protected readonly showsSender = computed(
    () =>
      // On paper, no side of the page tells who the reader is.
      (this.printMode() || (hasManyWriters(this.chat()) && !this.message().ownMessage)) &&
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

  protected readonly hasContextMenu = computed(() => {
    const message = this.message();
    if (this.viewOnly() || this.printMode() || message.deleted) return false;
    return !isUnreadable(message) && !hasLostContent(message);
  });
  protected readonly selected = computed(() => {
    const selected = this.selectedMessage();
    return !!selected && messageKey(selected) === messageKey(this.message());
  });
  protected readonly isTranslating = computed(() => this.translations.isTranslating(this.message()));
  protected readonly opensLikesList = computed(() => !this.printMode() && this.selection.showsReactions);

  /** Made when it is opened: most messages never need theirs. */
  protected readonly hasMenu = signal(false);
  private readonly menuButton = viewChild<ElementRef<HTMLElement>>('more');
  private readonly menu = viewChild(MessageMenuComponent);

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
    // Some phones also report a long press as a right click.
    if (this.hasMenu()) return;
    this.hasMenu.set(true);
    this.detector.detectChanges();
    const kind = event.type === 'contextmenu' ? MenuToOpenEnum.ContextMenu : MenuToOpenEnum.AppMenu;
    this.menu()
      ?.menu()
      .openMenu(event.currentTarget as HTMLElement, kind, event);
  }

  protected openContextMenu(): void {
    if (!this.isBroadcast()) this.menuButton()?.nativeElement.click();
  }

  protected openPreview(file: CloudFile): void {
    this.onOpenPreview.emit(file);
  }

  protected save(file: CloudFile): void {
    this.fileActions.save(file, this.chat(), true);
  }

  protected click(): void {
    if (this.selectMode() && !this.message().deleted) this.selection.select(this.message(), this.chat());
  }

  protected onDoubleClickMsg({ target }: MouseEvent): void {
    const message = this.message();
    if (!message.id || message.deleted || this.printMode() || (target as Element).closest(CONTROLS)) return;
    const action = this.session.onMsgDoubleClick;
    if (action === OnDoubleClickEnum.Like && takesPart(this.chat()))
      void (message.liked ? this.actions.unlike(message) : this.actions.like(message));
    else if (action === OnDoubleClickEnum.Answer && this.hasContextMenu() && mayAnswer(message, this.chat()))
      this.onAnswer.emit(message);
  }

  protected clickText(event: Event): void {
    if (this.jumpTo()) this.showInChat(this.message(), event);
  }

  protected showInChat(message: Message, event: Event): void {
    if (!(event.target as Element).closest('a')) this.messages.showMessageInChat(message);
  }
}
