/*
 * Builds the menu of a single chat from its type, the user's membership and their permissions, and
 * opens it as soon as its view exists. The entries are computed from signals, so they follow a
 * change of the chat, its unread state or the permissions while the menu is open. Choosing one
 * either asks the dialogs service to show a dialog for the chat or calls the chat actions
 * directly. When the menu closes, the parent is told through an output and is the one to remove
 * this component.
 */
import {
  type AfterViewInit,
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  input,
  output,
  viewChild,
} from '@angular/core';
import { ChannelInvitePermission, ChannelTypeEnum, type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { selectPermissions } from '@core/store/permissions';
import { MenuItemComponent } from '@kit/menu/menu-item.component';
import { MenuComponent } from '@kit/menu/menu.component';
import { MenuToOpenEnum } from '@kit/menu/menu.service';
import { ChatActionsService } from '@messaging/chats/chat-actions.service';
import { ChatDialogsService } from '@messaging/chats/chat-dialogs.service';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';

interface MenuEntry {
  /**
   * Last part of the translation key, and also what the template tracks entries by, so it must be
   * unique within one menu.
   */
  text: string;
  run: () => void;
  disabled?: boolean;
  danger?: boolean;
}

/** What can be done to a chat from its row. It exists while it is open: a long list has no menu for each row. */
@Component({
  selector: 'app-chat-menu',
  imports: [MenuComponent, MenuItemComponent, TranslatePipe],
  template: `
    <app-menu (close)="closed.emit()">
      @for (entry of entries(); track entry.text) {
        <app-menu-item [class.danger]="entry.danger" [disabled]="!!entry.disabled" (action)="entry.run()">{{
          'dashboard.chatsPage.chatList.chatListItem.context.' + entry.text | translate
        }}</app-menu-item>
      }
    </app-menu>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatMenuComponent implements AfterViewInit {
  readonly chat = input.required<Chat>();
  readonly isUnread = input(false);
  readonly anchor = input.required<HTMLElement>();
  /** A right click, which the menu opens at; without one it opens below its anchor. */
  readonly pointer = input<MouseEvent | null>();
  /**
   * Passes on the closing of the inner menu; nothing in here hides the component itself.
   */
  readonly closed = output<void>();
  private readonly chatActions = inject(ChatActionsService);
  private readonly chatDialogs = inject(ChatDialogsService);
  private readonly permissions = inject(Store).selectSignal(selectPermissions);

  private readonly menu = viewChild.required(MenuComponent);
  protected readonly entries = computed(() => {
    const { type, channelType, inviteable, membership, isKeptByCompany } = this.chat();
    const entries: MenuEntry[] = [
      { text: 'notifications', run: () => this.showNotificationSettings() },
      { text: 'exportMessages', run: () => this.showExportMessages() },
      this.isUnread()
        ? { text: 'markAsRead', run: () => this.markAsRead() }
        : { text: 'markAsUnread', run: () => this.markAsUnread() },
    ];
    // The order of the pushes is the order on screen. Someone who is not a member of a channel
    // gets neither branch and keeps just the three entries above.
    if (type === ChatTypeEnum.Conversation)
      entries.push({ text: 'archiveConversation', danger: true, run: () => this.archiveConversation() });
    else if (membership.isMember) {
      // Any member may invite unless inviting is reserved for managers; then a plain member has
      // mayInvite false and sees the entry disabled.
      const mayInvite = inviteable !== ChannelInvitePermission.Manager || membership.mayManage;
      // Until the permissions have arrived, listUsers reads as undefined, which disables the entry
      // as well.
      entries.push({
        text: 'inviteMembers',
        disabled: isKeptByCompany || !mayInvite || !this.permissions()?.listUsers,
        run: () => this.showMemberInvite(),
      });
      // Plain members do not see these two at all. Editing depends on the channel type alone,
      // whereas deleting depends on isKeptByCompany, so a channel can be editable and yet not
      // deletable.
      if (membership.mayManage)
        entries.push(
          {
            text: 'editChannel',
            disabled: channelType === ChannelTypeEnum.Company,
            run: () => this.showEditChannel(),
          },
          {
            text: 'deleteChannel',
            danger: true,
            disabled: isKeptByCompany,
            run: () => this.showDeleteChannel(),
          },
        );
      entries.push({
        text: 'leaveChannel',
        danger: true,
        disabled: isKeptByCompany,
        run: () => this.showLeaveChannel(),
      });
    }
    return entries;
  });

  /**
   * The required view child cannot be read before the view is made, so opening has to wait for
   * this hook.
   */
  ngAfterViewInit(): void {
    const pointer = this.pointer();
    const kind = pointer ? MenuToOpenEnum.ContextMenu : MenuToOpenEnum.AppMenu;
    // The pointer input may be null, but openMenu is given undefined in that case, together with
    // the AppMenu kind.
    this.menu().openMenu(this.anchor(), kind, pointer ?? undefined);
  }

  /**
   * Like the other show methods, it reads the chat when the entry is chosen, so the dialog gets
   * the current input and not the one the menu opened with.
   */
  showNotificationSettings(): void {
    this.chatDialogs.showNotificationSettings$.next({ visible: true, chat: this.chat() });
  }

  showExportMessages(): void {
    this.chatDialogs.showExportMessages$.next({ visible: true, chat: this.chat() });
  }

  markAsUnread(): void {
    this.chatActions.markChatAsUnread(this.chat().type, this.chat().id);
  }

  markAsRead(): void {
    void this.chatActions.markChatAsRead(this.chat());
  }

  showMemberInvite(): void {
    this.chatDialogs.showMemberInvite$.next({ visible: true, chat: this.chat() });
  }

  showEditChannel(): void {
    this.chatDialogs.showEditChannel$.next({ visible: true, chat: this.chat() });
  }

  showDeleteChannel(): void {
    this.chatDialogs.showDeleteChannel$.next({ visible: true, chat: this.chat() });
  }

  showLeaveChannel(): void {
    this.chatDialogs.showLeaveChannel$.next({ visible: true, chat: this.chat() });
  }

  archiveConversation(): void {
    // Taken before the request, so that the log names the chat that was archived even if the input
    // has changed by the time the answer comes.
    const { id } = this.chat();
    this.chatActions.archiveConversation(this.chat()).subscribe((result) => {
      if (result === true)
        console.log(`[INFO] ChatListItemComponent.archiveConversation archived chatId: ${id}`);
    });
  }
}
