/*
 * Derives from the store's active chat what the title bar shows and permits, and passes clicks on
 * to the services for favourites, side panels and dialogs. Being computed from that one signal,
 * the flags follow when another chat is opened, and they are false while none is. The call buttons
 * come separately: their code is imported once the browser is idle, through a promise shared by
 * all heads, and their class is kept in a signal for the template. Editing the description
 * likewise loads its dialog on demand.
 */
import { NgComponentOutlet } from '@angular/common';
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  linkedSignal,
  model,
  signal,
  type Type,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { whenIdle } from '@base/when-idle';
import { fetchPatiently } from '@core/dialogs/missing-code';
import { ChannelTypeEnum, ChatTypeEnum } from '@core/models/chats/chat';
import { isNarrow } from '@core/services/current-window-width';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveChat } from '@core/store/chats';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { IconComponent } from '@kit/icon/icon.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { DisplayTextPipe } from '@kit/text/display-text.pipe';
import { LinkifyDirective } from '@kit/text/linkify.directive';
import { TooltipDirective } from '@kit/tooltip/tooltip.directive';
import { ChatMessagesSidebarService, ChatSidebarType } from '@messaging/chats/chat-messages-sidebar.service';
import { ChatActionsService } from '@messaging/chats/chat-actions.service';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { ChatPictureComponent } from '../list/chat-picture.component';
import { chatTitle } from '@messaging/chats/chat-title';

/** Fetched once for all heads, also while that fails. */
let callButtons: Promise<Type<unknown>> | undefined;
/**
 * A function, so that loading this module fetches nothing yet. The ??= stores the promise itself,
 * so a second head created during the download waits for the same one.
 */
const loadCallButtons = () =>
  (callButtons ??= fetchPatiently(() =>
    import('@calls/entries/call-buttons').then((m) => m.CallButtonsComponent),
  ));

/** The title bar of the open chat. */
@Component({
  selector: 'app-chat-head',
  imports: [
    ChatPictureComponent,
    DisplayTextPipe,
    IconButtonComponent,
    IconComponent,
    LinkifyDirective,
    NgComponentOutlet,
    TranslatePipe,
    TooltipDirective,
  ],
  templateUrl: './chat-head.component.html',
  styleUrl: './chat-head.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatHeadComponent {
  /** The search in the open chat takes the place of its messages. */
  readonly activeGlobalSearch = model(false);
  private readonly chatActions = inject(ChatActionsService);
  private readonly sidebar = inject(ChatMessagesSidebarService);
  private readonly ownDialogs = injectDialogs();
  private readonly router = inject(Router);
  protected readonly isNarrow = isNarrow;

  protected readonly sidebars = ChatSidebarType;
  /**
   * With requireSync the stream must emit upon subscription, or toSignal throws; in return the
   * signal is never undefined for lack of a first value.
   */
  protected readonly activeSidebar = toSignal(this.sidebar.activeSidebar$, { requireSync: true });
  /**
   * Templates reach only members of the class, hence this field for an imported function.
   */
  protected readonly titleOf = chatTitle;
  protected readonly activeChat = inject(Store).selectSignal(selectActiveChat);
  protected readonly disableFavoritesFromRegistry = inject(TolvarinService).disableFavoritesFromRegistry;
  /**
   * False as well when no chat is open, which mayEdit relies on.
   */
  protected readonly isChannel = computed(() => this.activeChat()?.type === ChatTypeEnum.Channel);
  protected readonly isReadable = computed(() => {
    const chat = this.activeChat();
    // A public channel can be read without joining. For a password channel, a user who is no
    // member gets false.
    return !!chat && (chat.membership.isMember || chat.channelType === ChannelTypeEnum.Public);
  });
  /**
   * The right to manage is not enough: someone who may manage the channel but is no member of it
   * gets false.
   */
  protected readonly mayEdit = computed(() => {
    const membership = this.activeChat()?.membership;
    return this.isChannel() && !!membership?.isMember && membership.mayManage;
  });
  /** What the other one has set for themselves, such as "In a meeting". */
  protected readonly status = computed(() => this.activeChat()?.partner?.userStatus?.name);
  /** A pointer on the star shows what a click would make of it, until the click has done so. */
  protected readonly showFilledStar = linkedSignal({
    // Read for the dependency alone, since the computation ignores the value. When the toggled
    // chat arrives from the store, the star falls back to false, whatever a pointer had set.
    source: () => this.activeChat()?.isFavorite,
    computation: () => false,
  });
  /**
   * Null until the class has arrived.
   */
  protected readonly callButtons = signal<Type<unknown> | null>(null);

  constructor() {
    whenIdle(() => void loadCallButtons().then((buttons) => this.callButtons.set(buttons)));
  }

  /**
   * The click is kept from the elements around the star, which could have handlers of their own.
   */
  toggleFavorite(event: Event): void {
    event.stopPropagation();
    const chat = this.activeChat();
    if (chat) this.chatActions.toggleFavorite(chat);
  }

  /**
   * A model, so a host bound to it in both directions learns of the change.
   */
  handleGlobalSearchChange(): void {
    this.activeGlobalSearch.update((isOpen) => !isOpen);
  }

  /** A second click closes the panel. */
  setSidebar(type: ChatSidebarType): void {
    this.sidebar.setSidebar(type === this.activeSidebar() ? null : type);
  }

  openEditDescriptionModal(): void {
    // Only handed over here; the import starts when the dialog is opened.
    const load = () =>
      import('./edit-description-modal.component').then((m) => m.EditDescriptionModalComponent);
    // The assertion holds because mayEdit is false without an active chat.
    if (this.mayEdit()) void this.ownDialogs.open(load, { chat: this.activeChat()! });
  }

  /** In a narrow window, the list takes the chat's place: a chat that stayed open behind it would count as read. */
  protected showList(): void {
    void this.router.navigateByUrl('/chats');
  }
}
