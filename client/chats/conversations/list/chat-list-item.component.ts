import {
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  input,
  signal,
  type OnInit,
} from '@angular/core';
import { RouterLink, RouterLinkActive } from '@angular/router';
import { Brands } from '@base/brands';
import { environment } from '@core/environment/environment';
import { ChannelTypeEnum, Chat, ChatTypeEnum } from '@core/models/chat';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { IconComponent } from '@kit/icon/icon.component';
import { MenuItemComponent } from '@kit/menu/menu-item.component';
import { MenuComponent } from '@kit/menu/menu.component';
import { MenuDirective } from '@kit/menu/menu.directive';
import { SafeTranslatePipe } from '@kit/text/safe-translate.pipe';
import { TooltipDirective } from '@kit/tooltip/tooltip.directive';
import { ChatService } from '@messaging/chat.service';

const MOST_SHOWN = 99;

interface MenuEntry {
  text: string;
  run: () => void;
  disabled?: boolean;
  danger?: boolean;
}

/** One row of a list of chats. Its host puts the picture into it, marked "listItemImage". */
@Component({
  selector: 'app-chat-list-item',
  imports: [
    IconComponent,
    MenuComponent,
    MenuDirective,
    MenuItemComponent,
    RouterLink,
    RouterLinkActive,
    SafeTranslatePipe,
    TooltipDirective,
  ],
  templateUrl: './chat-list-item.component.html',
  styleUrl: './chat-list-item.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatListItemComponent implements OnInit {
  readonly name = input<string>();
  readonly chat = input(new Chat());
  readonly unreadMessages = input<number>();
  readonly markedAsUnread = input(false);
  readonly isMuted = input<boolean>();
  readonly isFavorite = input<boolean>();
  readonly isCollapsed = input<boolean>();
  readonly highlighted = input(false);
  readonly hasContextMenu = input(false);
  readonly routerLink = input<readonly (string | number)[]>([]);
  private readonly chats = inject(ChatService);

  protected readonly icons = IconBaseEnum;
  protected readonly brand = environment.brand || Brands.Tolvarin;
  /** Marks pop up when they are set, not when their row comes into view. */
  protected readonly isSettled = signal(false);
  protected readonly count = computed(() => {
    const count = this.unreadMessages() ?? 0;
    return count > MOST_SHOWN ? '~' : count > 0 ? String(count) : '';
  });
  protected readonly hasBadge = computed(() => !!this.unreadMessages() || this.markedAsUnread());
  protected readonly menu = computed(() => this.menuOf(this.chat()));

  ngOnInit(): void {
    setTimeout(() => this.isSettled.set(true));
  }

  markAsUnread(): void {
    this.chats.markChatAsUnread(this.chat().type, this.chat().id);
  }

  markAsRead(): void {
    this.chats.resetUnreadMessagesByServer(this.chat());
  }

  showDeleteChannel(): void {
    this.chats.showDeleteChannel$.next({ visible: true, chat: this.chat() });
  }

  showLeaveChannel(): void {
    this.chats.showLeaveChannel$.next({ visible: true, chat: this.chat() });
  }

  archiveConversation(): void {
    const { id } = this.chat();
    this.chats.archiveConversation(this.chat()).subscribe((result) => {
      if (result === true)
        console.log(`[INFO] ChatListItemComponent.archiveConversation archived chatId: ${id}`);
    });
  }

  private menuOf({ type, channelType, groupId, membership }: Chat): MenuEntry[] {
    const isCompanyChannel = channelType === ChannelTypeEnum.Company;
    const entries: MenuEntry[] = [
      this.hasBadge()
        ? { text: 'markAsRead', run: () => this.markAsRead() }
        : { text: 'markAsUnread', run: () => this.markAsUnread() },
    ];
    if (type === ChatTypeEnum.Conversation)
      entries.push({ text: 'archiveConversation', danger: true, run: () => this.archiveConversation() });
    else if (membership.isMember) {
      if (membership.mayManage)
        entries.push({
          text: 'deleteChannel',
          disabled: isCompanyChannel,
          run: () => this.showDeleteChannel(),
        });
      entries.push({
        text: 'leaveChannel',
        danger: true,
        disabled: isCompanyChannel || groupId !== null,
        run: () => this.showLeaveChannel(),
      });
    }
    return entries;
  }
}
