/*
 * Gathers what is known about a chat into signals and turns it into two lists of entries. The
 * chat, the store's company and permissions, the bookmarks and the key signature flow into
 * `sections`. `open` takes one such entry and starts a dialog, a copy or the live locations, or
 * switches the sidebar to another panel. The remaining handlers pass the current chat to a dialog
 * subject or to ChatActionsService.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ChannelsService } from '@api/channels/channels.service';
import { MessageService } from '@api/messages/message.service';
import { injectCopy } from '@core/dialogs/inject-copy';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { selectActiveCompany } from '@core/store/companies';
import { selectPermissions } from '@core/store/permissions';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { UserVerificationModalComponent } from '@kit/keys/user-verification-modal.component';
import { ListItemTitleComponent } from '@kit/lists/list-item-title.component';
import { ListItemComponent, ListItemValueComponent } from '@kit/lists/list-item.component';
import { MenuItemComponent } from '@kit/menu/menu-item.component';
import { MenuComponent } from '@kit/menu/menu.component';
import { MenuDirective } from '@kit/menu/menu.directive';
import { injectDialogs } from '@kit/modal/dialogs';
import { AsideTitleComponent } from '@kit/panels/aside-title.component';
import { AsideComponent } from '@kit/panels/aside.component';
import { DisplayTextPipe } from '@kit/text/display-text.pipe';
import { LinkifyDirective } from '@kit/text/linkify.directive';
import { TooltipDirective } from '@kit/tooltip/tooltip.directive';
import { ChatMessagesSidebarService } from '@messaging/chats/chat-messages-sidebar.service';
import { ChatActionsService } from '@messaging/chats/chat-actions.service';
import { type ChatDialogRequest, ChatDialogsService } from '@messaging/chats/chat-dialogs.service';
import { Store } from '@ngrx/store';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';
import type { Subject } from 'rxjs';
import { chatTitle } from '@messaging/chats/chat-title';
import { canInvite, isCompanyChannel } from '../../chat-rights';
import { ChatInfoService } from '../bookmarks/chat-info.service';
import { type InfoEntry, type InfoSources, contentEntries, settingEntries } from './chat-info-entries';
import { ChatInfoPictureComponent } from './chat-info-picture.component';
import { injectKeySignature } from './key-signature';

/**
 * The dynamic import puts off loading the dialog's module until `open` handles the action 'terms'.
 */
const loadTerms = () => import('./channel-terms-modal.component').then((m) => m.ChannelTermsModalComponent);

/** Describes the open chat, offers what can be done with it, and leads to the other panels. */
@Component({
  selector: 'app-chat-info',
  imports: [
    AsideComponent,
    AsideTitleComponent,
    ChatInfoPictureComponent,
    DisplayTextPipe,
    LinkifyDirective,
    IconButtonComponent,
    ListItemComponent,
    ListItemTitleComponent,
    ListItemValueComponent,
    MenuComponent,
    MenuDirective,
    MenuItemComponent,
    TooltipDirective,
    TranslatePipe,
    UserVerificationModalComponent,
  ],
  templateUrl: './chat-info.component.html',
  styleUrl: './chat-info.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatInfoComponent {
  readonly chat = input.required<Chat>();
  protected readonly chatActions = inject(ChatActionsService);
  protected readonly chatDialogs = inject(ChatDialogsService);
  private readonly channels = inject(ChannelsService);
  protected readonly sidebar = inject(ChatMessagesSidebarService);
  private readonly messages = inject(MessageService);
  private readonly copyChatMxIdToClipboard = injectCopy();
  private readonly translate = inject(TranslateService);
  private readonly store = inject(Store);
  private readonly dialogs = injectDialogs();

  private readonly company = this.store.selectSignal(selectActiveCompany);
  private readonly permissions = this.store.selectSignal(selectPermissions);
  /**
   * With `requireSync` the stream must emit during subscription, or creating the component throws.
   * In return the signal has no initial undefined that stands for "nothing emitted yet".
   */
  private readonly bookmarks = toSignal(inject(ChatInfoService).flaggedMessages$, { requireSync: true });
  /**
   * Undefined until the language first changes. Its value is not used; `sections` reads it only to
   * be notified.
   */
  private readonly language = toSignal(this.translate.onLangChange);
  /**
   * Gets the signal itself and not its current value, so the check can follow later changes of the
   * chat.
   */
  private readonly signature = injectKeySignature(this.chat);
  protected readonly showUserVerification = signal(false);

  protected readonly isChannel = computed(() => this.chat().type === ChatTypeEnum.Channel);
  protected readonly isCompanyChannel = computed(() => isCompanyChannel(this.chat()));
  protected readonly canInvite = computed(() => canInvite(this.chat(), this.permissions()));
  protected readonly name = computed(() => chatTitle(this.chat()));
  /**
   * A channel shows its description. Other chats show the name of the partner's status, which is
   * undefined when there is no partner or no status.
   */
  protected readonly subline = computed(() =>
    this.isChannel() ? this.chat().description : this.chat().partner?.userStatus?.name,
  );
  protected readonly sections = computed(() => {
    // `translate.instant` is a plain call that signals cannot track. This read makes the language
    // a dependency; without it the entries would keep the old language until some other source
    // changed.
    this.language();
    // Reading every source here means that a change in one of them rebuilds both lists from the
    // same values. A missing bookmark list counts as 0, while `signature` may still be undefined
    // because its check is running.
    const sources: InfoSources = {
      chat: this.chat(),
      company: this.company(),
      permissions: this.permissions(),
      bookmarks: this.bookmarks()?.length ?? 0,
      signature: this.signature(),
      translate: (key) => this.translate.instant(key) as string,
    };
    return [contentEntries(sources), settingEntries(sources)];
  });

  /**
   * Three actions are recognised by name, and whatever remains is taken for a sidebar type. A new
   * action that is not a panel therefore needs its own branch before the last `else`. Entries that
   * are disabled or have no action do nothing.
   */
  protected open({ action, disabled }: InfoEntry): void {
    if (!action || disabled) return;
    if (action === 'terms') void this.dialogs.open(loadTerms, { chat: this.chat() });
    else if (action === 'copyRoomId') void this.copyChatMxIdToClipboard(this.chat().mxRoomId);
    else if (action === 'locations') this.messages.showLiveLocationsModal$.next(true);
    else {
      this.sidebar.setSidebar(action);
      // Only a switch of panel closes the collaboard; the three named actions leave it as it is.
      this.channels.closeCollaboard();
    }
  }

  /**
   * The chat is read at the moment of the call, so the request carries the chat shown then, even
   * if the input changes while the dialog is open.
   */
  protected request(dialog$: Subject<ChatDialogRequest>): void {
    dialog$.next({ visible: true, chat: this.chat() });
  }

  /**
   * The two directions differ: a muted chat gets its notifications back at once, whereas an
   * unmuted one first opens the settings dialog and nothing is changed here.
   */
  protected toggleNotifications(): void {
    if (this.chat().isMuted) this.chatActions.enableNotifications(this.chat()).subscribe();
    else this.request(this.chatDialogs.showNotificationSettings$);
  }

  protected async archiveConversation(): Promise<void> {
    // Kept before the wait, because the input may hold another chat by the time the user answers.
    // The chat named in the question is thus the one that gets archived.
    const chat = this.chat();
    const isConfirmed = await this.dialogs.confirm({
      title: 'dashboard.chats.chatHead.archiveConversationModal.title',
      message: 'dashboard.chats.chatHead.archiveConversationModal.description',
      parameters: { name: chat.name },
      confirm: 'dashboard.chats.chatHead.archiveConversationModal.button',
    });
    if (isConfirmed) this.chatActions.archiveConversation(chat).subscribe();
  }
}
