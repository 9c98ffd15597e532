import {
  ChangeDetectionStrategy,
  Component,
  type ElementRef,
  computed,
  effect,
  inject,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ChannelsService } from '@api/channels/channels.service';
import { settings } from '@core/environment/settings';
import { MarketplaceToolsEnum } from '@core/models/company/company-features';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { IconComponent } from '@kit/icon/icon.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { ServerLine } from '@kit/panels/server-line';
import { ChatMessagesSidebarService, ChatSidebarType } from '@messaging/chats/chat-messages-sidebar.service';
import { TranslatePipe } from '@ngx-translate/core';
import { leaveWithoutTool } from '../extensions/marketplace-tool';
import { mayBeFramed } from './board-address';

/** The open board in a frame; without one, the sign-in page of the whiteboard service. */
@Component({
  selector: 'app-collaboard',
  imports: [IconButtonComponent, IconComponent, LoadFailedComponent, TranslatePipe],
  template: `
    @if (collaboard(); as board) {
      <header>
        <app-icon icon="collaboard" />
        <h1 class="cut" dir="auto">{{ board.name }}</h1>
        <app-icon-button
          [hoverText]="isMaximized() ? 'dashboard.collaboard.minimize' : 'label.maximize'"
          [icon]="isMaximized() ? 'screenMinimize' : 'screenMaximize'"
          (clicked)="toggleSize()"
        />
        <app-icon-button
          hoverText="dashboard.collaboard.close"
          icon="closeRounded"
          (clicked)="channels.closeCollaboard()"
        />
      </header>
    }
    @if (isCutOff()) {
      <!-- The frame would show the browser's own page for such faults, and keep it. -->
      <app-load-failed (retry)="isCutOff.set(line.isInterrupted)" />
    }
    <!-- A new frame for each address: changing its source would add to the window's history. -->
    @for (address of boardLink() && !isCutOff() ? [boardLink()] : []; track address) {
      <iframe
        #frame
        sandbox="allow-scripts allow-same-origin allow-forms allow-popups allow-downloads"
        referrerpolicy="no-referrer"
        [title]="collaboard()?.name || ('dashboard.navigation.titles.collaboard' | translate)"
      ></iframe>
    }
    @if (!boardLink()) {
      <p>{{ 'dashboard.collaboard.notConfigured' | translate }}</p>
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

    app-load-failed {
      margin: auto;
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
  protected readonly line = inject(ServerLine);
  protected readonly isCutOff = signal(this.line.isInterrupted);

  protected readonly collaboard = toSignal(this.channels.openCollaboard$, { requireSync: true });
  private readonly panel = toSignal(this.sidebar.activeSidebar$, { requireSync: true });
  protected readonly isMaximized = computed(() => !this.panel());
  protected readonly boardLink = computed(() =>
    [this.collaboard()?.link ?? '', settings().collaboardUrl].find((link) => mayBeFramed(link)),
  );
  private readonly frame = viewChild<ElementRef<HTMLIFrameElement>>('frame');

  constructor() {
    leaveWithoutTool(MarketplaceToolsEnum.Collaboard, () => this.channels.closeCollaboard());
    // Angular binds a frame's source only through a bypass of its sanitiser; `mayBeFramed` is the check here.
    effect(() => {
      const frame = this.frame()?.nativeElement;
      if (frame && !frame.src) frame.src = this.boardLink() ?? '';
    });
  }

  protected toggleSize(): void {
    this.sidebar.setSidebar(this.isMaximized() ? ChatSidebarType.CollaboardList : null);
  }
}
