import { LocationStrategy } from '@angular/common';
import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  input,
  signal,
} from '@angular/core';
import { Router } from '@angular/router';
import { settings } from '@core/environment/settings';
import { Chat } from '@core/models/chats/chat';
import { selectPermissions } from '@core/store/permissions';
import { TouchHandlerDirective } from '@kit/directives/touch-handler.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { TooltipDirective } from '@kit/tooltip/tooltip.directive';
import { UnsentMessagesService } from '@messaging/sending/unsent-messages.service';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { ChatMenuComponent } from './chat-menu.component';

const MOST_SHOWN = 99;

/** One row of a list of chats. Its host puts the picture into it, marked "listItemImage". */
@Component({
  selector: 'app-chat-list-item',
  imports: [ChatMenuComponent, IconComponent, TranslatePipe, TooltipDirective, TouchHandlerDirective],
  templateUrl: './chat-list-item.component.html',
  styleUrl: './chat-list-item.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatListItemComponent {
  readonly name = input<string>();
  readonly chat = input(new Chat());
  readonly unreadMessages = input<number>();
  readonly markedAsUnread = input(false);
  readonly isMuted = input<boolean>();
  readonly isFavorite = input<boolean>();
  readonly isCollapsed = input<boolean>();
  readonly highlighted = input(false);
  readonly hasContextMenu = input(false);
  readonly routerLink = input('');

  private readonly router = inject(Router);
  private readonly addresses = inject(LocationStrategy);
  private readonly permissions = inject(Store).selectSignal(selectPermissions);
  private readonly unsent = inject(UnsentMessagesService);
  protected readonly brand = settings().edition;
  /** Plain text: RouterLink and RouterLinkActive build and parse an address for each row at each navigation. */
  protected readonly href = computed(() => this.addresses.prepareExternalUrl(this.routerLink()));
  protected readonly isOpen = computed(() => {
    this.router.lastSuccessfulNavigation();
    const link = this.routerLink();
    const [path] = this.router.url.split(/[?#]/, 1);
    return !!link && `${path}/`.startsWith(`${link}/`);
  });
  protected readonly hasUnsent = computed(() => this.unsent.isWaitingIn(this.chat()));
  /** Where the menu is open. */
  protected readonly openMenu = signal<{ anchor: HTMLElement; pointer?: MouseEvent } | null>(null);
  protected readonly hasMenu = computed(() => this.hasContextMenu() && !this.isCollapsed());
  protected readonly count = computed(() => {
    const count = this.unreadMessages() ?? 0;
    return count > MOST_SHOWN ? '~' : count > 0 ? String(count) : '';
  });
  protected readonly hasBadge = computed(() => !!this.unreadMessages() || this.markedAsUnread());
  /** Marks pop up when they are set, not when their row comes into view. */
  private isSettled = false;

  constructor() {
    afterNextRender(() => (this.isSettled = true));
  }

  protected markMotion(): string {
    return this.isSettled ? 'scale-enter' : '';
  }

  /** With a modifier key the browser opens the link in a window of its own. */
  protected follow(click: MouseEvent): void {
    if (click.button || click.ctrlKey || click.shiftKey || click.altKey || click.metaKey) return;
    click.preventDefault();
    if (this.routerLink()) void this.router.navigateByUrl(this.routerLink());
  }

  /** The face of the other person leads to their profile. It cannot be a link, as the whole row is one. */
  protected showProfile(click: Event): void {
    const { partner } = this.chat();
    if (!partner || partner.deleted || this.isCollapsed() || !this.permissions()?.listUsers) return;
    click.preventDefault();
    click.stopPropagation();
    void this.router.navigate(['/contacts/profile', partner.id], { state: { data: partner } });
  }

  /** Ctrl with a right click leaves the browser's own menu to the user. */
  protected onContextMenu(event: MouseEvent): void {
    if (!this.hasMenu() || event.ctrlKey) return;
    event.preventDefault();
    this.openMenu.set({ anchor: event.currentTarget as HTMLElement, pointer: event });
  }
}
