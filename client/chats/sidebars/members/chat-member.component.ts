/*
 * Draws one person of a chat with a status line and either a menu or the buttons that answer a
 * membership request. `isManager` and `isRequesting` start from the `member` record and are set
 * locally after a successful change; `status` and `entries` derive from them, so the row is up to
 * date before a new record arrives. Changes to a membership go through `run`, which keeps `isBusy`
 * set so that the controls are disabled meanwhile.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  input,
  linkedSignal,
  signal,
} from '@angular/core';
import { ChatMembersService } from '@channels/entries/members';
import { type Chat, ChatTypeEnum, WritableEnum } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import { injectNames } from '@core/session/names';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectPermissions } from '@core/store/permissions';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { MenuItemComponent } from '@kit/menu/menu-item.component';
import { MenuComponent } from '@kit/menu/menu.component';
import { MenuDirective } from '@kit/menu/menu.directive';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { type Observable, firstValueFrom } from 'rxjs';
import { hasInviteRight } from '../../chat-rights';
import { injectConversationOpener } from '../../contacts/conversation-opener';

const INFO = 'dashboard.chats.sidebar.chatInfo';

/** One person of a chat, with what the user may do about them. */
@Component({
  selector: 'app-chat-member',
  imports: [
    IconButtonComponent,
    MenuComponent,
    MenuDirective,
    MenuItemComponent,
    ProfileImageComponent,
    TranslatePipe,
  ],
  template: `
    @let hasMenu = entries().length > 0;
    <div class="row" tabindex="-1" [contextMenu]="hasMenu ? menu : null">
      <app-profile-image
        [user]="member()"
        [sizePx]="42"
        bottomDecoType="online_status"
        topDecoType="verification_shield"
      />
      <div class="who">
        <div class="name cut" dir="auto" [title]="name()">{{ name() }}</div>
        @if (status(); as shown) {
          <div class="status" [class]="shown.look ?? ''">{{ shown.text | translate }}</div>
        }
      </div>
      @if (isRequesting() && hasInviteRight(chat())) {
        <app-icon-button
          hoverText="dashboard.chats.sidebar.chatMembers.accept"
          icon="checkCircle"
          [disabled]="isBusy()"
          (clicked)="confirmMembershipRequest()"
        />
        <app-icon-button
          hoverText="globalError.action.Decline"
          icon="closeRounded"
          [disabled]="isBusy()"
          (clicked)="declineMembershipRequest()"
        />
      } @else if (hasMenu) {
        <app-icon-button class="more" hoverText="label.more" icon="moreVertical" [appMenu]="menu" />
      }
    </div>
    <app-menu #menu>
      @for (entry of entries(); track entry.text) {
        <app-menu-item [class.danger]="entry.danger" [disabled]="isBusy()" (action)="entry.run()">{{
          entry.text | translate
        }}</app-menu-item>
      }
    </app-menu>
  `,
  styleUrl: './chat-member.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatMemberComponent {
  readonly member = input.required<User>();
  readonly chat = input.required<Chat>();
  private readonly members = inject(ChatMembersService);
  private readonly session = inject(TolvarinService);
  private readonly opener = injectConversationOpener();

  private readonly permissions = inject(Store).selectSignal(selectPermissions);
  private readonly names = injectNames();
  /**
   * Templates reach only members of the class, so the imported function is repeated as a field.
   */
  protected readonly hasInviteRight = hasInviteRight;
  protected readonly isBusy = signal(false);
  /** These follow the user's own change at once; the reloaded list brings a new record later. */
  private readonly isManager = linkedSignal({ source: this.member, computation: ({ manager }) => manager });
  /**
   * A value set here lasts until `member` delivers another record, which then decides again. After
   * a confirmed request, false removes the two buttons and lets `status` and `entries` fill in.
   */
  protected readonly isRequesting = linkedSignal({
    source: this.member,
    computation: ({ membershipRequested }) => membershipRequested,
  });

  protected readonly name = computed(() => this.names.nameOf(this.member()));
  /**
   * The order of the tests decides: a pending membership hides the manager status, and `mayWrite`
   * counts only where not everyone may write. For a channel whose `writable` is not `All`, a plain
   * member with `mayWrite` true gets 'dashboard.chats.sidebar.chatInfo.writePermission'. Chats
   * that are not channels show no status.
   */
  protected readonly status = computed((): { text: string; look?: string } | null => {
    const { membershipPending, mayWrite } = this.member();
    if (this.chat().type !== ChatTypeEnum.Channel || this.isRequesting()) return null;
    if (membershipPending) return { text: `${INFO}.status.pending`, look: 'pending' };
    if (this.isManager()) return { text: `${INFO}.status.manager`, look: 'manager' };
    if (this.chat().writable === WritableEnum.All) return { text: `${INFO}.status.member` };
    return { text: `${INFO}.${mayWrite ? 'writePermission' : 'noWritePermission'}` };
  });
  /**
   * An empty list also removes the menu button and the context menu from the row. Example: a
   * manager looking at an ordinary member of a channel not kept by the company, with the right to
   * create conversations, gets three entries: promote, remove and create conversation. If that
   * member is still pending, promote drops out and two remain.
   */
  protected readonly entries = computed(() => {
    const member = this.member();
    const entries: { text: string; run: () => unknown; danger?: boolean }[] = [];
    // The user's own row has no menu, and someone who is still asking to join is answered with the
    // buttons instead.
    if (this.isRequesting() || member.id === this.session.userInfo?.id) return entries;
    if (this.chat().membership.mayManage) {
      if (!member.membershipPending)
        entries.push(
          this.isManager()
            ? { text: `${INFO}.demoteFromManager`, run: () => this.demoteMember() }
            : { text: `${INFO}.promoteToManager`, run: () => this.promoteMember() },
        );
      // In a chat kept by the company even a manager is not offered removal.
      if (!this.chat().isKeptByCompany)
        entries.push({
          text: `${INFO}.removeMember`,
          // The service is called inside the arrow function, so nothing is requested while the
          // list is merely being computed.
          run: () => this.run(this.members.removeMember(member.id)),
          danger: true,
        });
    }
    // Does not depend on managing the chat: the permission is enough, unless the person's account
    // is marked as deleted.
    if (this.permissions()?.createConversations && !member.deleted)
      entries.push({ text: `${INFO}.createConversation`, run: () => this.opener.open(member) });
    return entries;
  });

  /**
   * Only a true result ends the request locally. On false the buttons stay, so the user can try
   * again.
   */
  protected async confirmMembershipRequest(): Promise<void> {
    if (await this.run(this.members.confirmMembershipRequest(this.member()))) this.isRequesting.set(false);
    else console.error('[ERROR] ChatMemberComponent.confirmMembershipRequest failed to confirm membership');
  }

  /**
   * The result is not read, so `isRequesting` keeps its value until `member` changes.
   */
  protected declineMembershipRequest(): void {
    void this.run(this.members.declineMembershipRequest(this.member()));
  }

  /**
   * The flag flips only after success. The menu then offers demotion in place of promotion, and
   * the status line of a channel follows.
   */
  private async promoteMember(): Promise<void> {
    if (await this.run(this.members.promoteMember(this.member().id))) this.isManager.set(true);
  }

  private async demoteMember(): Promise<void> {
    if (await this.run(this.members.demoteMember(this.member().id))) this.isManager.set(false);
  }

  /**
   * Takes the first value of the stream as the verdict on the change. `isBusy` is set before
   * `firstValueFrom` subscribes, so the controls are already locked when the change starts.
   */
  private async run(change$: Observable<boolean>): Promise<boolean> {
    this.isBusy.set(true);
    const isDone = await firstValueFrom(change$);
    this.isBusy.set(false);
    return isDone;
  }
}
