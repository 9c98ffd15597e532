import { NgComponentOutlet } from '@angular/common';
import {
  ApplicationRef,
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  Injector,
  computed,
  effect,
  inject,
  input,
  linkedSignal,
  runInInjectionContext,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { MessageService } from '@api/messages/message.service';
import { sleep } from '@base/sleep';
import { ChannelTypeEnum, type Chat, ChatTypeEnum, chatKey } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { WindowFocusService } from '@core/services/window-focus.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectPermissions } from '@core/store/permissions';
import { FileViewService } from '@files/entries/file-view';
import { IconComponent } from '@kit/icon/icon.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { ChatDialogsService } from '@messaging/chats/chat-dialogs.service';
import { Store } from '@ngrx/store';
import { canInvite } from '../chat-rights';
import { ChatInputComponent } from '../composer/chat-input.component';
import { DraftsService } from '../composer/drafts.service';
import { EarlyTypingService } from '../composer/early-typing.service';
import { MessageQueueService } from '@messaging/sending/message-queue.service';
import { MessageActionsService } from './actions/message-actions.service';
import { MessageSelectionService } from './actions/message-selection.service';
import { QuotedMessagesService } from './bubble/quoted-messages.service';
import type { JumpTarget } from './history/message-history';
import { OpenChat } from './history/open-chat';
import { ChatKeysComponent } from './keys/chat-keys.component';
import { ChatScrollerComponent } from './list/chat-scroller.component';
import { ChatTypingMembersComponent } from './list/chat-typing-members.component';
import { MembershipNoticeComponent } from './membership-notice.component';
import { PrivateReplyService } from './private-reply.service';
import { ChatUploads } from './upload/chat-uploads';

const COMPOSER_WAITS_MS = 150;

/** The body of a chat: its messages, who is typing, and the composer, or what stands in their way. */
@Component({
  selector: 'app-chat',
  imports: [
    ChatInputComponent,
    ChatKeysComponent,
    ChatScrollerComponent,
    ChatTypingMembersComponent,
    DIALOG_PARTS,
    IconComponent,
    LoadFailedComponent,
    MembershipNoticeComponent,
    NgComponentOutlet,
  ],
  templateUrl: './chat.component.html',
  styleUrl: './chat.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [MessageActionsService],
  host: {
    '[class.hidden]': 'hideChat()',
    '(dragenter)': 'uploads.processOpenUploadModal($event)',
    '(dragleave)': 'uploads.processDragLeave($event)',
    '(drop)': 'uploads.onDrop($event)',
  },
})
export class ChatComponent {
  readonly chat = input.required<Chat>();
  /** A message to show among those around it. */
  readonly jumpToMessageId = input<JumpTarget | null>(null);
  private readonly app = inject(ApplicationRef);
  private readonly injector = inject(Injector);
  private readonly messages = inject(MessageService);
  private readonly queue = inject(MessageQueueService);
  private readonly privateReplies = inject(PrivateReplyService);
  protected readonly selection = inject(MessageSelectionService);
  protected readonly viewer = inject(FileViewService);
  private readonly quotes = inject(QuotedMessagesService);
  private readonly chatDialogs = inject(ChatDialogsService);
  private readonly drafts = inject(DraftsService);
  private readonly permissions = inject(Store).selectSignal(selectPermissions);
  private readonly router = inject(Router);
  private readonly hidesOnBlur = inject(TolvarinService).hideChatOnBlur;
  private readonly hasFocus = toSignal(inject(WindowFocusService).hasWindowFocus$, { requireSync: true });

  protected readonly open = signal<OpenChat | null>(null);
  protected readonly searchedIndex = signal<number | null>(null);
  /** Each message replaces the chat's record, but not the chat. */
  private readonly key = computed(() => chatKey(this.chat()));
  /** Kept with the chat's draft. */
  protected readonly answerOnMessage = linkedSignal<string, Message | null>({
    source: this.key,
    computation: () => untracked(() => this.drafts.answeredIn(this.chat())),
  });
  protected readonly toBigError = signal(false);
  /** The first chat shows its messages before its composer, unless they take long. */
  protected readonly isComposerDue = signal(false);
  private readonly list = viewChild(ChatScrollerComponent);
  private readonly composer = viewChild(ChatInputComponent);
  protected readonly uploads = new ChatUploads({
    chat: this.chat,
    composer: this.composer,
    answerOnMessage: this.answerOnMessage,
    send: (message) => this.onSend(message),
  });

  protected readonly isMember = computed(() => this.chat().membership.isMember);
  protected readonly isReadable = computed(
    () => this.isMember() || this.chat().channelType === ChannelTypeEnum.Public,
  );
  protected readonly isClosed = computed(() => this.chat().isEncryptedChannel());
  protected readonly canWrite = computed(
    () =>
      this.chat().type === ChatTypeEnum.Conversation || (this.isMember() && this.chat().membership.canWrite),
  );
  protected readonly mayInvite = computed(() => canInvite(this.chat(), this.permissions()));
  protected readonly hideChat = computed(
    () => this.hidesOnBlur && !this.hasFocus() && !this.uploads.isDragging(),
  );
  /** Rises when the messages can be read with a key that was not there before. */
  private readonly keyVersion = signal(0);
  /** Another value is another view: nothing of the former one may stay. */
  private readonly identity = computed(() => {
    const chat = this.chat();
    return [this.key(), this.isReadable(), this.isMember(), chat.encrypted, this.keyVersion()].join();
  });

  constructor() {
    let opened: string | undefined;
    effect(() => {
      const identity = this.identity();
      const target = this.jumpToMessageId();
      untracked(() => {
        if (identity !== opened) this.openChat(target);
        else if (target) void this.jumpTo(target);
        opened = identity;
      });
    });
    effect(() => {
      const answered = this.answerOnMessage();
      untracked(() => this.drafts.answer(this.chat(), answered));
    });
    effect(() => {
      const messages = this.open()?.history.messages() ?? [];
      untracked(() => this.selection.updateFrom(messages));
    });
    this.selection.resendRequests$
      .pipe(takeUntilDestroyed())
      .subscribe((message) => this.chat().is(message.chat) && this.open()?.resend(message));
    const earlyTyping = inject(EarlyTypingService);
    effect(() => {
      const chat = this.chat();
      if (!chat.is(earlyTyping.chat()) || (this.canWrite() && !chat.hasPendingTerms)) return;
      // The words wait for the composer, unless they may be the channel's password.
      const keepsDraft = this.isReadable();
      untracked(() => earlyTyping.cancel({ keepsDraft }));
    });
    if (inject(DeveloperToolsService).isFlagEnabled(DeveloperFlags.AnswerMsgInPrivate))
      this.messages.replyInPrivateMessage$
        .pipe(takeUntilDestroyed())
        .subscribe((message) => void this.replyInPrivateOnMsg(message));
    inject(DestroyRef).onDestroy(() => this.open()?.close());
  }

  /** A message that was written for a chat left meanwhile still goes there. */
  onSend(message: Message): void {
    const open = this.open();
    if (!open || !this.chat().is(message.chat)) return void this.queue.add(message);
    open.send(message);
    this.list()?.scrollToBottom();
  }

  /** Puts the cursor where opening a chat puts it. */
  startWriting(): void {
    this.composer()?.focusOnDesktop();
  }

  /** The focus moves at once: the next key may come before the quote is drawn. */
  protected answer(message: Message): void {
    this.answerOnMessage.set(message);
    this.composer()?.focus();
  }

  /** Keeps the keyboard's focus in the list while another one replaces it. */
  protected async leap(loaded: Promise<void>): Promise<void> {
    if (!this.list()?.hasFocus) return;
    await loaded;
    this.app.tick();
    if (document.activeElement?.matches('body, main')) this.list()?.focus();
  }

  protected invite(): void {
    this.chatDialogs.showMemberInvite$.next({ visible: true, chat: this.chat() });
  }

  protected reload(): void {
    this.keyVersion.update((version) => version + 1);
    this.queue.tryAgain();
  }

  private openChat(target: JumpTarget | null): void {
    // Quotes that could not be read before are fetched again.
    if (this.open()) this.quotes.clear();
    this.open()?.close();
    const answered = this.answerOnMessage();
    if (answered && !answered.decrypted) this.quotes.load(answered.hash, this.chat());
    this.toBigError.set(false);
    this.searchedIndex.set(null);
    if (!this.isReadable()) return this.open.set(null);
    const open = runInInjectionContext(this.injector, () => new OpenChat(this.chat()));
    this.open.set(open);
    const loaded = target ? this.jumpTo(target) : open.load();
    // Messages that are there already show together with the screen, not a frame after it.
    void loaded.then(() => this.app.tick());
    if (!this.isComposerDue())
      void Promise.race([loaded, sleep(COMPOSER_WAITS_MS)]).finally(() =>
        // A timer begun in a frame runs after that frame was painted.
        requestAnimationFrame(() => setTimeout(() => this.isComposerDue.set(true))),
      );
  }

  /** Goes to the conversation with the sender alone. The message is quoted only there: here, everybody would read the answer. */
  private async replyInPrivateOnMsg(message: Message): Promise<void> {
    const from = this.chat();
    const conversation = await this.privateReplies.conversationWith(message.sender);
    if (!conversation || !from.is(this.chat())) return;
    this.drafts.answer(conversation, message);
    void this.router.navigate(['/chats/messages/conversation', conversation.id]);
  }

  private async jumpTo(target: JumpTarget): Promise<void> {
    const open = this.open();
    this.searchedIndex.set(target.id);
    await open?.jumpTo(target);
    if (open !== this.open()) return;
    if (!open?.history.has(target.id) && !open?.history.hasFailed()) this.searchedIndex.set(null);
    // Out of the address, so that a reload does not jump again.
    this.messages.resetSearchedMessageId();
  }
}
