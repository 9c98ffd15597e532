/*
 * Wraps projected content in a labelled aside whose heading serves both as the visible title and
 * as the region's accessible name. A projected `app-icon-button` goes into the title bar, and
 * everything else into the body. The component keeps no open or closed state.
 */
import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { AsideTitleComponent } from '@kit/panels/aside-title.component';
import { AsideComponent } from '@kit/panels/aside.component';
import { ChatMessagesSidebarService, ChatSidebarType } from '@messaging/chats/chat-messages-sidebar.service';
import { TranslatePipe } from '@ngx-translate/core';

/** The frame of a panel that is reached from the chat information, and leads back there. */
@Component({
  selector: 'app-chat-panel',
  imports: [AsideComponent, AsideTitleComponent, TranslatePipe],
  template: `
    <app-aside role="region" [attr.aria-label]="heading() | translate">
      <app-aside-title [showBackButton]="true" (onBack)="back()" (onClose)="close()">
        {{ heading() | translate }}
        <span withIcon="yes"><ng-content select="app-icon-button" /></span>
      </app-aside-title>
      <ng-content />
    </app-aside>
  `,
  styles: ':host { display: contents; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatPanelComponent {
  /** Translation key. */
  readonly heading = input.required<string>();
  private readonly sidebar = inject(ChatMessagesSidebarService);

  protected back(): void {
    // Replaces this panel by naming another one in the shared service, whereas `close` passes
    // `null` and so names none.
    this.sidebar.setSidebar(ChatSidebarType.ChatInfo);
  }

  protected close(): void {
    this.sidebar.setSidebar(null);
  }
}
