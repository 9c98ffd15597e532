import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  Injector,
  afterNextRender,
  computed,
  effect,
  inject,
  linkedSignal,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { ActivatedRoute, Router } from '@angular/router';
import { ChannelsService } from '@api/channels/channels.service';
import { idleMoment } from '@base/when-idle';
import { CollaboardComponent } from '@channels/entries/whiteboard';
import { MessageService } from '@api/messages/message.service';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { Chat, ChatMembership, type ChatReference, ChatTypeEnum } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { FeedbackService } from '@core/services/feedback.service';
import { selectActiveChat } from '@core/store/chats';
import { TouchHandlerDirective } from '@kit/directives/touch-handler.directive';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { injectBackLayer } from '@kit/overlay/back-layers';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { DisplayTextPipe } from '@kit/text/display-text.pipe';
import { GoneChatsService } from '@messaging/data-load/gone-chats.service';
import { ChannelMembershipChange } from '@messaging/events/channel-changes';
import { ChannelSocketService } from '@messaging/events/channel-socket.service';
import { ChatMessagesSidebarService } from '@messaging/chats/chat-messages-sidebar.service';
import { ChatService } from '@messaging/chats/chat.service';
import { Store } from '@ngrx/store';
import { TranslateService } from '@ngx-translate/core';
import { type Observable, type Subscription, filter, firstValueFrom, from, map, switchMap } from 'rxjs';
import { EarlyTypingService } from '../composer/early-typing.service';
import { ChatHeadComponent } from '../conversations/head/chat-head.component';
import { GlobalSearchComponent } from '../search/global-search.component';
import { ChatMessagesSidebarComponent } from '../sidebars/chat-messages-sidebar.component';
import { QuotedMessagesService } from './bubble/quoted-messages.service';
import { ChatComponent } from './chat.component';
import type { JumpTarget } from './history/message-history';
import { hostLocationsDialog } from './locations/locations-dialog';

const types: readonly string[] = Object.values(ChatTypeEnum);

/** The screen of one chat: makes the chat that the address names the active one, and shows it. */
@Component({
  selector: 'app-chat-messages',
  imports: [
    ChatComponent,
    ChatHeadComponent,
    ChatMessagesSidebarComponent,
    CollaboardComponent,
    DIALOG_PARTS,
    DisplayTextPipe,
    GlobalSearchComponent,
    LoadFailedComponent,
    TouchHandlerDirective,
  ],
  templateUrl: './chat-messages.component.html',
  styleUrl: './chat-messages.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatMessagesComponent {
  private readonly route = inject(ActivatedRoute);
  private readonly router = inject(Router);
  private readonly store = inject(Store);
  private readonly chats = inject(ChatService);
  private readonly channels = inject(ChannelsService);
  private readonly messages = inject(MessageService);
  private readonly goneChats = inject(GoneChatsService);
  private readonly quotes = inject(QuotedMessagesService);
  private readonly panes = inject(ResponsiveWebAppService);
  private readonly feedback = inject(FeedbackService);
  private readonly notices = inject(GlobalDialogMessageService);
  private readonly translate = inject(TranslateService);
  protected readonly sidebar = inject(ChatMessagesSidebarService);
  private readonly injector = inject(Injector);

  private readonly reference = toSignal(
    this.route.paramMap.pipe(
      map((params): ChatReference | null => {
        const type = params.get('chatType') ?? '';
        const id = Number.parseInt(params.get('chatId') ?? '', 10);
        return types.includes(type) && id ? { type: type as ChatTypeEnum, id } : null;
      }),
    ),
    {
      requireSync: true,
      equal: (a, b) => a?.id === b?.id && a?.type === b?.type,
    },
  );
  private readonly activeChat = this.store.selectSignal(selectActiveChat);
  /** The chat of the address, once it is known; never the one before it. */
  protected readonly chat = computed(() => {
    const chat = this.activeChat();
    return chat?.is(this.reference()) ? chat : null;
  });
  private readonly query = toSignal(this.route.queryParamMap, { requireSync: true });
  protected readonly jumpToMessageId = computed<JumpTarget | null>(
    () => {
      const [id, microTime] = ['messageId', 'messageMicroTime'].map((name) => Number(this.query().get(name)));
      return id && microTime && this.chat() ? { id, microTime } : null;
    },
    { equal: (a, b) => a?.id === b?.id },
  );
  protected readonly globalSearch = signal(false);
  protected readonly collaboardToOpen = toSignal(this.channels.openCollaboard$, { requireSync: true });
  protected readonly hasFailed = signal(false);
  private readonly hasPendingTerms = computed(() => !!this.chat()?.hasPendingTerms);
  /** Opens together with the composer, which would else be usable until the server's record arrives. */
  protected readonly showChannelDisclaimerModal = linkedSignal({
    source: () => ({ chat: this.reference(), isPending: this.hasPendingTerms() }),
    computation: ({ isPending }) => isPending,
  });
  private chatLoad?: Subscription;
  private readonly body = viewChild(ChatComponent);

  constructor() {
    hostLocationsDialog(this.chat);
    injectBackLayer(this.globalSearch, () => this.closeSearch());
    injectBackLayer(
      () => !!this.collaboardToOpen(),
      () => this.channels.closeCollaboard(),
    );
    effect(() => {
      this.reference();
      untracked(() => {
        this.channels.closeCollaboard();
        this.openChat();
      });
    });
    // A search or a message that was asked for would lie hidden behind the whiteboard.
    effect(() => {
      if (this.globalSearch() || this.jumpToMessageId()) untracked(() => this.channels.closeCollaboard());
    });
    // Closed any earlier, the chat would load its newest messages and mark them as read.
    effect(() => {
      if (this.jumpToMessageId()) untracked(() => this.closeSearch());
    });
    // Choosing the open chat again leads back to it. Else the keys would be collected unseen, and sent later.
    const earlyTyping = inject(EarlyTypingService);
    effect(() => {
      if (!earlyTyping.chat()) return;
      untracked(() => {
        this.closeSearch();
        this.channels.closeCollaboard();
      });
    });
    // In place of the chat, these leave it without a composer that would take the keys.
    effect(() => {
      if (this.globalSearch() || this.collaboardToOpen())
        untracked(() => earlyTyping.cancel({ keepsDraft: true }));
    });
    inject(ChannelSocketService)
      .membershipChanged$.pipe(
        filter(({ change }) => change === ChannelMembershipChange.Gained),
        takeUntilDestroyed(),
      )
      .subscribe(({ channelId }) => {
        const chat = this.chat();
        if (chat?.is({ id: channelId, type: ChatTypeEnum.Channel }) && chat.disclaimer)
          this.showChannelDisclaimerModal.set(true);
      });
    inject(DestroyRef).onDestroy(() => {
      this.chatLoad?.unsubscribe();
      this.chats.setActiveChat(null);
      this.quotes.clear();
      this.channels.closeCollaboard();
    });
  }

  /** Shows what is known of the chat at once, and the server's record when it comes. */
  protected openChat(): void {
    this.chatLoad?.unsubscribe();
    this.closeSearch();
    this.quotes.clear();
    this.hasFailed.set(false);
    const reference = this.reference();
    if (!reference) return this.leave();
    const known = this.chats.findChat(reference.id, reference.type);
    this.chats.setActiveChat(known ?? null);
    let askedAt = performance.now();
    const load = () => {
      askedAt = performance.now();
      return this.loadChat(reference);
    };
    // Of a known chat, the messages come first.
    const record$ = known ? from(idleMoment()).pipe(switchMap(load)) : load();
    this.chatLoad = record$.subscribe((chat) => {
      if (chat instanceof Chat) {
        const [taken] = this.chats.takeRecords([chat], askedAt);
        if (!known) this.chats.setActiveChat(taken);
        // A search or a link leads to archived conversations as well, which stay in the archive.
        if (!known && taken.type === ChatTypeEnum.Conversation) this.goneChats.dropArchived([taken], askedAt);
      } else if (chat === null || chat.shortMessage === 'no_permission') this.leave(known);
      else this.hasFailed.set(!known);
    });
  }

  /** Who does not accept the terms leaves; they are shown again at the next opening. */
  protected async acceptChannelDisclaimer(accept: boolean): Promise<void> {
    this.showChannelDisclaimerModal.set(false);
    const chat = this.chat();
    if (!accept || !chat) return void this.router.navigateByUrl('/chats');
    // Until the dialog is gone, the field is inert.
    afterNextRender(() => this.body()?.startWriting(), { injector: this.injector });
    const result = await firstValueFrom(this.channels.acceptDisclaimer(chat.id));
    if (result !== true) {
      console.error(
        `[ERROR] ChatMessagesComponent.acceptChannelDisclaimer channel ${chat.id}`,
        result.message,
      );
      return this.notices.showToastFailure(result);
    }
    const disclaimerAcceptedAt = Math.floor(Date.now() / 1000);
    this.chats.changeChat(chat, ({ membership }) => ({
      membership: Object.assign(new ChatMembership(), membership, { disclaimerAcceptedAt }),
    }));
  }

  /** Terms that were accepted before are only being read. */
  protected answerTerms(accept: boolean): void {
    if (this.chat()?.membership.disclaimerAcceptedAt) this.showChannelDisclaimerModal.set(false);
    else void this.acceptChannelDisclaimer(accept);
  }

  protected handleLeftSwipe(): void {
    this.panes.setShowRightSidebar(true);
  }

  protected handleRightSwiper(): void {
    this.panes.setShowNavigationbar(true);
  }

  protected closeSearch(): void {
    this.globalSearch.set(false);
  }

  private loadChat({ type, id }: ChatReference): Observable<Chat | null | ApiError> {
    return type === ChatTypeEnum.Channel ? this.channels.infos(id) : this.messages.getConversation(id);
  }

  /** The server has no such chat for this user. Its address would lead away again from each step back. */
  private leave(known?: Chat): void {
    if (known) this.chats.removeChat(known);
    // A step back leads as well to channels that the user has left or deleted. A link comes without the history's state.
    const way = this.router.lastSuccessfulNavigation();
    if (way?.trigger !== 'popstate' || !way.extras.state) {
      const text = this.translate.instant('dashboard.chats.chat.unknownChat') as string;
      this.feedback.setFeedback({ type: 'error', text, milliseconds: 5000 });
    }
    void this.router.navigateByUrl('/chats', { replaceUrl: true });
  }
}
