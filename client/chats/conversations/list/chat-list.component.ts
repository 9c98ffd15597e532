/*
 * Shows the user's channels and conversations as two sections, filtered by the search term and put
 * in order. Data runs from the store through latestSections to sections, which holds still while a
 * row is pressed. More conversations are requested on scrolling, and also by a ResizeObserver as
 * long as the rows do not fill the window. Width and collapsed state exist twice, in storage and
 * as signals, and are written together. In a narrow window the list and the chat take turns, so
 * choosing a chat hides the list.
 */
import {
  type AfterViewInit,
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  ElementRef,
  inject,
  linkedSignal,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { isNarrow } from '@core/services/current-window-width';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { PerformanceMonitorService, TrackedInteraction } from '@core/services/performance-monitor.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';
import { selectActiveCompanyChannels, selectConversations } from '@core/store/chats';
import { selectActiveCompany } from '@core/store/companies';
import { selectPermissions } from '@core/store/permissions';
import { HeadMarkComponent } from '@kit/layout/head-mark.component';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { InfiniteScrollDirective } from '@kit/directives/infinite-scroll.directive';
import { TouchHandlerDirective } from '@kit/directives/touch-handler.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { RowWindowDirective } from '@kit/lists/row-window.directive';
import { injectDialogs } from '@kit/modal/dialogs';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { type PanelResize, ResizableDirective, ResizeHandleDirective } from '@kit/panels/resizable.directive';
import { TooltipDirective } from '@kit/tooltip/tooltip.directive';
import { DataManagerService } from '@messaging/data-load/data-manager.service';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { EarlyTypingService } from '../../composer/early-typing.service';
import { EarlyMessagesService } from '../../message-view/history/early-messages.service';
import { ChatDialogsComponent } from '../dialogs/chat-dialogs.component';
import { ChatListItemComponent } from './chat-list-item.component';
import { chatsNamed, inChatOrder } from './chat-order';
import { ChatPictureComponent } from './chat-picture.component';
import { chatLink, chatTitle } from '@messaging/chats/chat-title';
import { ConversationPager } from './conversation-pager.service';
import { defaultWidth, sizeAfterDrag } from './list-size';

/**
 * Carries everything in which the two kinds of chats differ, such as where the unread mark is
 * kept: on the membership for channels, on the chat itself for conversations.
 */
interface ChatSection {
  type: ChatTypeEnum;
  chats: readonly Chat[];
  hasFailed?: boolean;
  isMarkedAsUnread: (chat: Chat) => boolean;
  /** Texts: above the rows, on the button there, instead of the rows, and on the button that adds one. */
  title: string;
  browse: string;
  none: string;
  create: string;
}

/** The user's channels in the active organisation, and their conversations. */
@Component({
  selector: 'app-chat-list',
  imports: [
    ChatDialogsComponent,
    ChatListItemComponent,
    ChatPictureComponent,
    HeadMarkComponent,
    IconButtonComponent,
    IconComponent,
    InfiniteScrollDirective,
    LoadFailedComponent,
    ResizableDirective,
    ResizeHandleDirective,
    RovingListDirective,
    RowWindowDirective,
    TranslatePipe,
    SearchInputComponent,
    TooltipDirective,
    TouchHandlerDirective,
  ],
  templateUrl: './chat-list.component.html',
  styleUrl: './chat-list.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    '[class.hide-chat-list]': 'isHidden()',
    '[class.alone]': 'isNarrow()',
    '(document:pointerup)': 'isPressed.set(false)',
    '(document:pointercancel)': 'isPressed.set(false)',
  },
})
export class ChatListComponent implements AfterViewInit {
  private readonly store = inject(Store);
  private readonly panes = inject(ResponsiveWebAppService);
  private readonly performance = inject(PerformanceMonitorService);
  private readonly pager = inject(ConversationPager);
  protected readonly data = inject(DataManagerService);
  private readonly earlyMessages = inject(EarlyMessagesService);
  private readonly earlyTyping = inject(EarlyTypingService);
  private readonly modals = injectDialogs();
  protected readonly isNarrow = isNarrow;

  protected readonly linkOf = chatLink;
  protected readonly titleOf = chatTitle;
  protected readonly disableFavoritesFromRegistry = inject(TolvarinService).disableFavoritesFromRegistry;
  protected readonly showChatsSearchInput = inject(DeveloperToolsService).isFlagEnabled(
    DeveloperFlags.ChatsSearchInput,
  );
  /**
   * These two accessors are not signals, so a view would not notice a change to them. They only
   * give the signals below their first values and must stay above them, as fields are initialised
   * in order.
   */
  @persistedField(StorageKey.ChatListWidth) private accessor storedWidth = defaultWidth;
  @persistedField(StorageKey.ChatListCollapsed) private accessor storedCollapsed = false;
  protected readonly chatListWidth = signal(this.storedWidth);
  private readonly isCollapsed = signal(this.storedCollapsed);
  /**
   * A narrow window overrules the collapsed state without forgetting it: once the window is wide
   * again, the list is as collapsed as before.
   */
  protected readonly chatListCollapsed = computed(() => this.isCollapsed() && !isNarrow());
  /**
   * 48 for a narrow or collapsed list, otherwise 40. The narrow window has to be asked about
   * separately, because chatListCollapsed is false there.
   */
  protected readonly rowHeight = computed(() => (isNarrow() || this.chatListCollapsed() ? 48 : 40));

  /**
   * Depends on showChatlist$ emitting upon subscription; toSignal would throw otherwise.
   */
  private readonly isWanted = toSignal(this.panes.showChatlist$, { requireSync: true });
  /**
   * In a wide window the list is shown whatever the service says.
   */
  protected readonly isHidden = computed(() => isNarrow() && !this.isWanted());
  /**
   * Without requireSync this is undefined until the stream first emits; isLoading therefore looks
   * at the service's plain field as well.
   */
  private readonly isInitialized = toSignal(this.data.initialized$);
  /**
   * Ends when the data is initialised and the channel load has some result. "failed" is a result
   * too, so the error can take the place of the loading state.
   */
  protected readonly isLoading = computed(
    () => !(this.isInitialized() || this.data.initialized) || !this.data.channelLoad(),
  );

  private readonly permissions = this.store.selectSignal(selectPermissions);
  private readonly company = this.store.selectSignal(selectActiveCompany);
  /**
   * Needs both the user's permission and the organisation's setting. While either is not loaded,
   * the result is undefined, which the template can treat like false.
   */
  protected readonly mayInvite = computed(
    () => this.permissions()?.createUsersByLink && this.company()?.settings?.manual_account_creation,
  );

  protected readonly searchTerm = signal('');
  private readonly allChannels = this.store.selectSignal(selectActiveCompanyChannels);
  private readonly allConversations = this.store.selectSignal(selectConversations);
  /**
   * Computed anew when the store's chats, the search term or the state of the channel load change.
   * Channels the user does not belong to are dropped before the search. Only the channels' section
   * reports a failed load.
   */
  private readonly latestSections = computed((): ChatSection[] => [
    {
      type: ChatTypeEnum.Channel,
      chats: this.listed(this.allChannels().filter(({ membership }) => membership.isMember)),
      hasFailed: this.data.channelLoad() === 'failed',
      isMarkedAsUnread: ({ membership }) => membership.isMarkedAsUnread,
      title: 'dashboard.chats.chatList.subscriptedChannels',
      browse: 'dashboard.chats.chatList.createChannelModal.overview.title',
      none: 'dashboard.chats.chatList.noChannels',
      create: 'dashboard.chats.chatList.createChannelModal.createChannel.title',
    },
    {
      type: ChatTypeEnum.Conversation,
      chats: this.listed(this.allConversations()),
      isMarkedAsUnread: (chat) => chat.isMarkedAsUnread,
      title: 'dashboard.chats.chatList.privateChat',
      browse: 'dashboard.chats.chatList.browseConversationsModal.title',
      none: 'dashboard.chats.chatList.noConversations',
      create: 'dashboard.chats.chatList.createConversationModal.title',
    },
  ]);
  /**
   * The release is listened for on the document, as the pointer may have left the row by then. A
   * touch that turns into scrolling ends in pointercancel; without that listener the list would
   * stay frozen.
   */
  protected readonly isPressed = signal(false);
  /** Stands still while a row is pressed: had a new message moved it away, the click would open nothing. */
  protected readonly sections = linkedSignal<{ latest: ChatSection[]; isPressed: boolean }, ChatSection[]>({
    // Say the rows are dev, ops when the press begins, and a message then makes the latest order
    // ops, dev. The press is still on, so the former value dev, ops is returned; the release
    // changes the source, and ops, dev appears. The very first computation has no former value and
    // takes the latest.
    source: () => ({ latest: this.latestSections(), isPressed: this.isPressed() }),
    computation: ({ latest, isPressed }, former) => (isPressed && former ? former.value : latest),
  });
  readonly chatDialogs = viewChild(ChatDialogsComponent);
  private readonly scroller = viewChild.required<ElementRef<HTMLElement>>('scroller');
  /**
   * Calls back once soon after observing begins, and then at each change of size. Each page that
   * makes the rows grow thus leads to another check, until the window is full.
   */
  private readonly sizes = new ResizeObserver(() => this.fill());

  constructor() {
    // The observer belongs to the browser, not to Angular, and would otherwise go on calling fill
    // for a destroyed view.
    inject(DestroyRef).onDestroy(() => this.sizes.disconnect());
  }

  /**
   * The elements exist only from here on. Two are observed: the scroller changes with the window,
   * its first child with the number of rows. The template must keep an element as that first
   * child.
   */
  ngAfterViewInit(): void {
    const scroller = this.scroller().nativeElement;
    this.sizes.observe(scroller);
    this.sizes.observe(scroller.firstElementChild!);
  }

  /**
   * Only sets the term; the sections follow by themselves, and nothing is requested from the
   * server.
   */
  searchTermChange(term: string): void {
    this.searchTerm.set(term);
  }

  onScroll(): void {
    void this.pager.loadNextConversations();
  }

  /**
   * A drag without a resulting size changes nothing. Otherwise each assignment stores the value
   * and passes it on to the signal, so the width on screen and the one used at the next start
   * agree.
   */
  onResizing(change: PanelResize): void {
    const size = sizeAfterDrag(change);
    if (!size) return;
    this.chatListWidth.set((this.storedWidth = size.width));
    this.isCollapsed.set((this.storedCollapsed = size.collapsed));
  }

  /** A chat was chosen; without one, the list was swiped away. */
  handleChatListDisplay(chatId?: number): void {
    // Compared with undefined rather than tested for truth, so that an id of 0 would still count
    // as a chat.
    if (chatId !== undefined) this.performance.startTrackingInteraction(TrackedInteraction.OpenChat, chatId);
    this.panes.setShowChatlist(false);
  }

  /**
   * Nothing here navigates; following the link is left to the row. The messages are started first,
   * ahead of the change of panes, and both early services get the click along with the chat.
   */
  protected onChosen(chat: Chat, click: Event): void {
    this.earlyMessages.start(chat, click);
    this.handleChatListDisplay(chat.id);
    this.earlyTyping.start(chat, click);
  }

  handleRightSwipe(): void {
    this.panes.setShowNavigationbar(true);
  }

  /**
   * The dialog's code is imported when it is first asked for; later calls get the module already
   * loaded.
   */
  protected inviteUsers(): void {
    void this.modals.open(() =>
      import('@client-settings/entries/invite-users').then((m) => m.InviteUsersComponent),
    );
  }

  /**
   * Filtered before sorting, so only the matches have to be put in order.
   */
  private listed(chats: readonly Chat[]): Chat[] {
    return inChatOrder(chatsNamed(chats, this.searchTerm()));
  }

  /** A list shorter than its window cannot be scrolled, so nobody could ask for the rest of it. */
  private fill(): void {
    const { scrollHeight, clientHeight } = this.scroller().nativeElement;
    // A scrollHeight is at least the clientHeight, so rows that fit a window of 600 give 600 and
    // 600, which is short; 900 against 600 is not. A list that is not displayed measures 0 and 0
    // and would pass as short too, hence the first condition.
    const isShort = clientHeight > 0 && scrollHeight <= clientHeight;
    // During a search the list is short because of the filter. Without this condition, a term with
    // few matches would pull in page after page.
    if (isShort && !this.searchTerm()) void this.pager.loadNextConversations();
  }
}
