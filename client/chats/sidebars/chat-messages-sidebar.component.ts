import { NgComponentOutlet } from '@angular/common';
import {
  ChangeDetectionStrategy,
  Component,
  DOCUMENT,
  ElementRef,
  afterRenderEffect,
  computed,
  effect,
  inject,
  input,
  resource,
  untracked,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { throwMissingCode } from '@core/dialogs/missing-code';
import { type Chat, ChatTypeEnum, chatKey } from '@core/models/chats/chat';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { isNarrow } from '@core/services/current-window-width';
import { awaitCode } from '@kit/overlay/await-code';
import { injectBackLayer } from '@kit/overlay/back-layers';
import { AsideTitleComponent } from '@kit/panels/aside-title.component';
import { AsideComponent } from '@kit/panels/aside.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { ChatMessagesSidebarService, ChatSidebarType } from '@messaging/chats/chat-messages-sidebar.service';
import { TranslatePipe } from '@ngx-translate/core';
import { ChatInfoService } from './bookmarks/chat-info.service';
import { sidebarPanels } from './sidebar-panels';

/** Shows the chosen panel beside the chat, and fetches its code when it is first needed. */
@Component({
  selector: 'app-chat-messages-sidebar',
  imports: [AsideComponent, AsideTitleComponent, LoadFailedComponent, NgComponentOutlet, TranslatePipe],
  template: `
    @if (component.hasValue()) {
      @for (key of [chatKey()]; track key) {
        <ng-container *ngComponentOutlet="component.value(); inputs: inputs()" />
      }
    } @else if (panel()) {
      <app-aside>
        <app-aside-title (onClose)="sidebar.setSidebar(null)"
          ><span class="visually-hidden">{{ 'label.loading' | translate }}</span></app-aside-title
        >
        @if (component.error()) {
          <app-load-failed (retry)="component.reload()" />
        }
      </app-aside>
    }
  `,
  styles: `
    :host {
      display: flex;
      flex: none;
      min-height: 0;
    }

    @media (max-width: 1200px) {
      :host(.open) {
        position: absolute;
        inset-block: 0;
        inset-inline-end: 0;
        z-index: var(--layer-panel);
        width: 310px;
      }
    }

    :host-context(.narrow).open,
    :host-context(.narrow) ::ng-deep app-aside {
      width: 100%;
    }
  `,
  providers: [ChatInfoService],
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    '[class.open]': 'panel()',
    '[class.slide-in-enter]': 'panel()',
    '(focusin)': 'rememberFocus($event)',
    '(keydown.escape)': 'sidebar.uncoverChat()',
  },
})
export class ChatMessagesSidebarComponent {
  readonly chat = input.required<Chat>();
  protected readonly sidebar = inject(ChatMessagesSidebarService);
  private readonly document = inject(DOCUMENT);
  private readonly isMobile = inject(BrowserSupportService).isMobileBrowser;
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  private opener?: HTMLElement;
  /** The position of the control that last had the focus in each panel, until they are closed. */
  private readonly places = new Map<ChatSidebarType, number>();
  private readonly type = toSignal(this.sidebar.activeSidebar$, { requireSync: true });
  protected readonly chatKey = computed(() => chatKey(this.chat()));
  protected readonly panel = computed(() => {
    const type = this.type();
    return type ? sidebarPanels[type] : undefined;
  });
  protected readonly component = resource({
    params: this.panel,
    loader: ({ params }) => {
      // Not for a panel that opens with its chat, in which the user writes at once.
      const isAskedFor = this.document.activeElement?.closest('app-chat-head, app-chat-messages-sidebar');
      return (isAskedFor ? awaitCode(params.load()) : params.load()).catch(throwMissingCode);
    },
  });
  protected readonly inputs = computed(() => ({ ...this.panel()?.inputs, chat: this.chat() }));

  constructor() {
    injectBackLayer(
      () => isNarrow() && !!this.panel(),
      () =>
        this.sidebar.setSidebar(this.type() === ChatSidebarType.ChatInfo ? null : ChatSidebarType.ChatInfo),
    );
    effect(() => {
      this.chatKey();
      untracked(() => {
        if (!this.suitsChat()) this.sidebar.setSidebar(ChatSidebarType.ChatInfo);
      });
    });
    let shown = this.type();
    afterRenderEffect(() => {
      if (this.component.isLoading() || this.type() === shown) return;
      shown = this.type();
      if (!shown) this.places.clear();
      this.moveFocus(shown);
    });
  }

  protected rememberFocus({ target }: FocusEvent): void {
    const type = this.type();
    if (type) this.places.set(type, this.controls().indexOf(target as HTMLElement));
  }

  /**
   * Takes the keyboard into a panel that the user opened or came back to, and out of the last one. Whoever is typing
   * elsewhere is left alone.
   */
  private moveFocus(type: ChatSidebarType | null): void {
    const focused = this.document.activeElement as HTMLElement | null;
    if (type && focused?.closest('app-chat-head')) this.opener = focused;
    // Lost with the panel before, the focus lies on the page or on the area around.
    else if (!focused?.contains(this.element)) return;
    const place = type ? this.places.get(type) : undefined;
    // A phone would bring up its keyboard.
    const search = this.isMobile ? null : this.element.querySelector<HTMLElement>('[role="searchbox"]');
    const target = type ? (search ?? this.controls()[place ?? 0]) : this.opener;
    // A panel that is still sliding in stays where it is.
    target?.focus({ preventScroll: place === undefined });
  }

  private controls(): HTMLElement[] {
    return [...this.element.querySelectorAll<HTMLElement>('button, [tabindex="0"]')];
  }

  private suitsChat(): boolean {
    const { type, members, membership } = this.chat();
    switch (this.type()) {
      case ChatSidebarType.ChatMembers:
        return type === ChatTypeEnum.Channel || members.length > 1;
      case ChatSidebarType.ChatFiles:
        return membership.isMember;
      // These ask the server by channel id, which a conversation's id must never be taken for.
      case ChatSidebarType.ChatMembersPending:
      case ChatSidebarType.ChatMembersRequested:
      case ChatSidebarType.WebhooksList:
      case ChatSidebarType.CollaboardList:
        return type === ChatTypeEnum.Channel;
      default:
        return true;
    }
  }
}
