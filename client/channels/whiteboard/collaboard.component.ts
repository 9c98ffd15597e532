/*
 * Shows one whiteboard address in a sandboxed frame, under a header with name, size and close
 * buttons while a board is open. The open board and the configured address feed `boardLink`, which
 * picks the first one that `mayBeFramed` accepts. The template builds a frame for that address, or
 * a notice when there is none, and an effect then gives the new frame its source. The size is not
 * kept here but read from the chat sidebar.
 */
import {
  ChangeDetectionStrategy,
  Component,
  type ElementRef,
  computed,
  effect,
  inject,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ChannelsService } from '@api/channels/channels.service';
import { settings } from '@core/environment/settings';
import { MarketplaceToolsEnum } from '@base/protocol/companies';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { IconComponent } from '@kit/icon/icon.component';
import {
  ChatMessagesSidebarService,
  ChatSidebarType,
  liesOverChat,
} from '@messaging/chats/chat-messages-sidebar.service';
import { TranslatePipe } from '@ngx-translate/core';
import { leaveWithoutTool } from '../extensions/marketplace-tool';
import { mayBeFramed } from './board-address';

/** The open board in a frame; without one, the sign-in page of the whiteboard service. */
@Component({
  selector: 'app-collaboard',
  imports: [IconButtonComponent, IconComponent, TranslatePipe],
  template: `
    @if (collaboard(); as board) {
      <header>
        <app-icon icon="collaboard" />
        <h1 class="cut" dir="auto">{{ board.name }}</h1>
        @if (!liesOverChat()) {
          <app-icon-button
            [hoverText]="isMaximized() ? 'dashboard.collaboard.minimize' : 'label.maximize'"
            [icon]="isMaximized() ? 'screenMinimize' : 'screenMaximize'"
            (clicked)="toggleSize()"
          />
        }
        <app-icon-button
          hoverText="dashboard.collaboard.close"
          icon="closeRounded"
          (clicked)="channels.closeCollaboard()"
        />
      </header>
    }
    <!-- A new frame for each address: changing its source would add to the window's history. -->
    @for (address of [boardLink()]; track address) {
      @if (address) {
        <iframe
          #frame
          sandbox="allow-scripts allow-same-origin allow-forms allow-popups allow-downloads"
          referrerpolicy="no-referrer"
          [title]="collaboard()?.name || ('dashboard.navigation.titles.collaboard' | translate)"
        ></iframe>
      } @else {
        <p>{{ 'dashboard.collaboard.notConfigured' | translate }}</p>
      }
    }
  `,
  styles: `
    :host {
      flex: 1;
      display: flex;
      flex-direction: column;
      min-width: 0;
      min-height: 0;
    }

    header {
      flex: none;
      display: flex;
      align-items: center;
      height: 60px;
      padding-inline: var(--space-4) var(--space-2);
      border-block-end: 1px solid var(--line);
    }

    h1 {
      flex: 1;
      margin-inline: var(--space-3);
      font: var(--type-heading);
    }

    iframe {
      flex: 1;
      width: 100%;
      border: 0;
    }

    p {
      margin: auto;
      padding: var(--space-6);
      color: var(--text-faint);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CollaboardComponent {
  protected readonly channels = inject(ChannelsService);
  private readonly sidebar = inject(ChatMessagesSidebarService);

  /**
   * `requireSync` makes `toSignal` throw unless the stream emits during subscription, so the
   * signal has a real value from the first render.
   */
  protected readonly collaboard = toSignal(this.channels.openCollaboard$, { requireSync: true });
  private readonly panel = toSignal(this.sidebar.activeSidebar$, { requireSync: true });
  /**
   * Any active sidebar counts as the smaller size, not just the list of boards.
   */
  protected readonly isMaximized = computed(() => !this.panel());
  /** Then the list of boards would cover the board, so the board has no smaller size. */
  protected readonly liesOverChat = liesOverChat;
  /**
   * The order is the preference: the open board first, then the configured address. If neither
   * passes the check the result is undefined, and the template shows the notice.
   */
  protected readonly boardLink = computed(() =>
    [this.collaboard()?.link ?? '', settings().collaboardUrl].find((link) => mayBeFramed(link)),
  );
  private readonly frame = viewChild<ElementRef<HTMLIFrameElement>>('frame');

  constructor() {
    leaveWithoutTool(MarketplaceToolsEnum.Collaboard, () => this.channels.closeCollaboard());
    // Angular binds a frame's source only through a bypass of its sanitiser; `mayBeFramed` is the check here.
    effect(() => {
      // The link is set only on a frame without a source. When the address changes, this may run
      // while the old frame is still in place; the guard leaves that one alone until its successor
      // arrives. The assertion holds because a frame is rendered only for a non-empty address.
      const frame = this.frame()?.nativeElement;
      if (frame && !frame.src) frame.src = this.boardLink()!;
    });
  }

  protected toggleSize(): void {
    // Going back to the smaller size opens the list of boards; maximizing closes whichever sidebar
    // is active. `isMaximized` follows from the sidebar's stream.
    this.sidebar.setSidebar(this.isMaximized() ? ChatSidebarType.CollaboardList : null);
  }
}
