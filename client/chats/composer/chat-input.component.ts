import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  afterRenderEffect,
  computed,
  effect,
  inject,
  input,
  model,
  output,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { Brands } from '@base/brands';
import { pastedFiles } from '@base/clipboard';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { TextFormat } from '@core/models/chats/editor-document';
import type { CloudFile } from '@core/models/files/cloud-file';
import type { Message } from '@core/models/chats/message';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { PerformanceMonitorService, TrackedInteraction } from '@core/services/performance-monitor.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';
import { ScreenRecorder } from '@files/entries/screen-recorder';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { takeStrayLetters } from '@kit/directives/stray-letters';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { IconComponent } from '@kit/icon/icon.component';
import { makeFileToSend } from '@messaging/sending/outgoing-message';
import { OutgoingMessageService } from '@messaging/sending/outgoing-message.service';
import { MessageQueueService } from '@messaging/sending/message-queue.service';
import { SocketService } from '@messaging/events/socket.service';
import { TranslatePipe } from '@ngx-translate/core';
import { ChatAnswerPreviewComponent } from '../message-view/bubble/chat-answer-preview.component';
import { QuotedMessagesService } from '../message-view/bubble/quoted-messages.service';
import { ComposerLinkCardComponent } from '../message-view/links/composer-link-card.component';
import { ParserService } from '../message-view/text/parser.service';
import { StickerMenuComponent } from '../stickers/sticker-menu.component';
import { DraftsService } from './drafts.service';
import { EarlyTypingService } from './early-typing.service';
import { ComposerEmojiPanelComponent } from './emoji/composer-emoji-panel.component';
import { EditorEmojiPickerComponent } from './emoji/editor-emoji-picker.component';
import { textOf } from './markdown-text';
import { TextDirection, TextEditorComponent } from './text-editor.component';

const MAX_LENGTH = 30_000;
const TYPING_PAUSE_MS = 5000;
const PRESSED_MS = 100;

/** The box at the foot of a chat in which the user writes; in the upload dialog the one for a file's caption. */
@Component({
  selector: 'app-chat-input',
  imports: [
    ChatAnswerPreviewComponent,
    ComposerLinkCardComponent,
    ComposerEmojiPanelComponent,
    EditorEmojiPickerComponent,
    IconButtonComponent,
    IconComponent,
    StickerMenuComponent,
    TranslatePipe,
    TextEditorComponent,
  ],
  templateUrl: './chat-input.component.html',
  styleUrl: './chat-input.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    '(document:paste)': 'addPastedFiles($event)',
    '(keydown.escape)': 'closeEmojiPicker($event)',
    '(keydown.control.alt.space)': 'toggleEmojiPicker($event)',
    '(keydown.meta.alt.code.space)': 'toggleEmojiPicker($event)',
  },
})
export class ChatInputComponent {
  /** Absent in the upload dialog. */
  readonly chat = input<Chat | null>(null);
  readonly isInChatUpload = input(false);
  /** In the upload dialog: the name of the file whose caption is being written. */
  readonly captionFor = input<string>();
  readonly isChatUploadModalVisible = model(false);
  readonly isStickerModalVisible = model(false);
  readonly answerOnMessage = model<Message | null>(null);
  /** The last text was too long to be sent; the host tells the user. */
  readonly toBigError = model(false);
  readonly onSend = output<Message>();
  readonly editorLoaded = output<void>();
  readonly addedFileFromClipboard = output<CloudFile[]>();
  protected readonly recorder = inject(ScreenRecorder, { optional: true });
  private readonly outgoingMessages = inject(OutgoingMessageService);
  protected readonly session = inject(TolvarinService);
  private readonly socket = inject(SocketService);
  private readonly parser = inject(ParserService);
  private readonly queue = inject(MessageQueueService);
  private readonly drafts = inject(DraftsService);
  private readonly earlyTyping = inject(EarlyTypingService);
  private readonly quotes = inject(QuotedMessagesService);
  private readonly performance = inject(PerformanceMonitorService);
  private readonly isMobile = inject(BrowserSupportService).isMobileBrowser;
  private readonly lifetime = inject(DestroyRef);

  readonly textEditor = viewChild.required(TextEditorComponent);
  @persistedField(StorageKey.InlineEditor) accessor inlineEditor = true;
  protected readonly isInline = signal(this.inlineEditor);
  protected readonly pressed = signal(false);
  protected readonly activeTextDir = signal(TextDirection.Left);
  protected readonly showSwitchTxtDirBtn = this.session.appType === Brands.Umbrel;
  protected readonly isStickerStoreAvailable = this.session.appType === Brands.Ostrel;
  /** Device-encrypted messages carry no previews, and asking for one would show the server the link. */
  protected readonly offersLinkPreview = computed(() => !this.chat()?.isDeviceEncrypted);
  protected readonly showEmojiPicker = signal(false);
  private readonly completion = viewChild(EditorEmojiPickerComponent);
  protected readonly formats = [
    { format: TextFormat.Bold, icon: IconBaseEnum.Bold },
    { format: TextFormat.Italic, icon: IconBaseEnum.Italic },
    { format: TextFormat.Strike, icon: IconBaseEnum.Strike },
  ];
  /** Whom the placeholder names. */
  protected readonly recipient = computed(() => nameOf(this.chat()));
  /** The editor's document, for the link card. */
  protected readonly written = signal('');
  protected readonly hideLinkPreviewForCurrentMessage = signal(false);
  private writtenFor: Chat | null = null;
  private lastTypingSignal = 0;
  /** Messages leave in the order in which they were sent, also when one has to be looked at longer. */
  private outgoing = Promise.resolve();

  constructor() {
    effect(() => {
      const chat = this.chat();
      untracked(() => this.open(chat));
    });
    // After rendering: the dialog that led here may close in the same pass, and until then this field is inert.
    let focusedFor: Chat | null = null;
    afterRenderEffect(() => {
      const chat = this.chat();
      const isReady = !this.textEditor().isLoading() && !this.earlyTyping.isComposing();
      const isAwaited = isReady && !!chat?.is(this.earlyTyping.chat());
      untracked(() => {
        if (chat && !chat.is(focusedFor)) this.focusOnDesktop();
        if (isAwaited) this.continueEarlyTyping();
      });
      focusedFor = chat;
    });
    effect(() => {
      if (this.answerOnMessage()) untracked(() => this.focus());
    });
    // What is written or sent in another window shows here, too, unless something else was written here.
    this.drafts.replaced$.pipe(takeUntilDestroyed()).subscribe((formerDraft) => {
      const chat = this.chat();
      if (chat && this.editorContent === formerDraft(chat)) this.showDraft(chat);
    });
    takeStrayLetters(
      () => (this.chat() ? this.textEditor().field : undefined),
      () => this.textEditor().resume(),
    );
  }

  get editorContent(): string {
    return this.textEditor().content;
  }
  set editorContent(content: string) {
    this.textEditor().content = content;
  }

  getText(content: string): string {
    return textOf(content);
  }

  resetInputs(): void {
    this.textEditor().clear();
    this.startDirection();
    this.answerOnMessage.set(null);
    this.hideLinkPreviewForCurrentMessage.set(false);
  }

  focus(): void {
    this.textEditor().focus();
  }

  focusEnd(): void {
    this.textEditor().focusEnd();
  }

  isMarkdownStyled(text: string): Promise<boolean> {
    return this.parser.isMessageMarkdownStyled(text);
  }

  /** Chat and text are those of this moment, whatever is opened or written while the message is made ready. */
  protected send(): void {
    const chat = this.chat();
    const content = this.editorContent;
    const text = this.getText(content);
    // The dialog for files may be a moment away, and takes the text over.
    if (!chat || !text || this.isChatUploadModalVisible()) return;
    if (text.length > MAX_LENGTH) return this.toBigError.set(true);
    this.performance.startTrackingInteraction(TrackedInteraction.SendMessage, text);

    const message = this.outgoingMessages.createMessage(text, null, chat, { replyTo: this.replyTarget() });
    message.index = -1;
    message.hideLinks = this.hideLinkPreviewForCurrentMessage();
    const release = this.drafts.hold(chat, content);
    this.resetInputs();
    // The focus may be in the picker, and the next words are for this chat.
    if (this.showEmojiPicker()) this.focusOnDesktop();
    this.showEmojiPicker.set(false);
    this.lastTypingSignal = 0;
    this.pressed.set(true);
    setTimeout(() => this.pressed.set(false), PRESSED_MS);
    const isStyled = this.parser.isMessageMarkdownStyled(text);
    this.outgoing = this.outgoing.then(async () => {
      if (await isStyled) message.setMetainfo(true);
      if (this.lifetime.destroyed) this.queue.add(message);
      else this.onSend.emit(message);
      release();
    });
  }

  /** Unlike Enter, a click leaves words open that are still being composed. */
  protected sendByClick(): void {
    this.textEditor().finishComposing();
    this.send();
  }

  /** Which of the two keys sends is a setting of the user; the other breaks the line. */
  protected readonly sendOnEnter = (withShift: boolean): boolean => {
    if (withShift !== !!this.session.settings.enterIsNewline) return false;
    if (!this.isInChatUpload()) this.send();
    return true;
  };

  protected onEdited(content: string): void {
    const chat = this.chat();
    if (!chat) return;
    this.drafts.storeMessage(chat, content);
    this.written.set(content);
    if (!content || Date.now() - this.lastTypingSignal < TYPING_PAUSE_MS) return;
    this.lastTypingSignal = Date.now();
    this.socket.emitIsTyping(chat.id, chat.type);
  }

  protected onLoaded(): void {
    this.startDirection();
    // The editor may come late: whoever writes in another field by then keeps the cursor there.
    if (!document.activeElement?.matches('input, textarea')) this.focusOnDesktop();
    this.editorLoaded.emit();
  }

  protected toggleInlineEditor(): void {
    this.inlineEditor = !this.inlineEditor;
    this.isInline.set(this.inlineEditor);
    this.focus();
  }

  /** Escape is for the topmost of what is open. */
  protected closeEmojiPicker(press: Event): void {
    if (!this.showEmojiPicker()) return;
    press.stopPropagation();
    this.toggleEmojiPicker();
  }

  protected toggleEmojiPicker(shortcut?: Event): void {
    shortcut?.preventDefault();
    this.showEmojiPicker.update((isShown) => !isShown);
    if (!this.showEmojiPicker()) this.focus();
  }

  /** A sticker waits for the texts sent before it, and leaves what is being written alone. */
  protected onStickerEmit(message: Message): void {
    this.outgoing = this.outgoing.then(
      () => void (this.lifetime.destroyed ? this.queue.add(message) : this.onSend.emit(message)),
    );
  }

  protected switchTextDir(): void {
    const { Left, Right } = TextDirection;
    this.activeTextDir.update((direction) => (direction === Left ? Right : Left));
    this.focus();
  }

  protected addPastedFiles(event: ClipboardEvent): void {
    if (!this.textEditor().hasFocus()) return;
    for (const file of pastedFiles(event)) this.addedFileFromClipboard.emit([makeFileToSend(file)]);
  }

  /** Each chat has its own text. A chat that only changed keeps what is being written. */
  private open(chat: Chat | null): void {
    if (!chat || chat.is(this.writtenFor)) return;
    this.writtenFor = chat;
    // A GIF that is still on its way was picked for the former chat.
    this.showEmojiPicker.set(false);
    this.completion()?.reset();
    this.lastTypingSignal = 0;
    this.showDraft(chat);
    this.hideLinkPreviewForCurrentMessage.set(false);
  }

  private showDraft(chat: Chat): void {
    this.editorContent = this.drafts.getStoredMessage(chat);
    this.written.set(this.editorContent);
  }

  private continueEarlyTyping(): void {
    const hadFocus = this.earlyTyping.hasFocus();
    this.textEditor().type(this.earlyTyping.take());
    if (hadFocus) this.textEditor().focusEnd();
  }

  /**
   * On a phone, opening a chat must not bring up the keyboard. What is typed early brings the focus along, unless the
   * user has gone elsewhere meanwhile.
   */
  focusOnDesktop(): void {
    if (!this.isMobile && !this.earlyTyping.isPending()) this.textEditor().focusEnd();
  }

  private startDirection(): void {
    if (this.session.userLanguage === 'ar') this.activeTextDir.set(TextDirection.Right);
  }

  replyTarget(): Message['replyTo'] {
    const picked = this.answerOnMessage();
    if (!picked) return null;
    // It may have been deleted since.
    const { deleted, hash, id } = this.quotes.select(picked.hash)() ?? picked;
    return deleted ? null : { messageHash: hash, messageId: id };
  }
}

/** A name keeps its own writing direction, and does not turn the words around it. */
const isolated = (name: string): string => `\u2068${name}\u2069`;

function nameOf(chat: Chat | null): string {
  if (!chat) return '';
  if (chat.type === ChatTypeEnum.Channel) return isolated(`${chat.groupId ? '@' : '#'}${chat.name}`);
  return chat.members.map(({ firstName, lastName }) => isolated(`${firstName} ${lastName}`)).join(', ');
}
