import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import type { Chat } from '@core/models/chats/chat';
import { AsideTitleComponent } from '@kit/panels/aside-title.component';
import { AsideComponent } from '@kit/panels/aside.component';
import { ChatMessagesSidebarService, ChatSidebarType } from '@messaging/chats/chat-messages-sidebar.service';
import { TranslatePipe } from '@ngx-translate/core';
import { CloudComponent } from './cloud.component';

/** The storage of a chat, as a panel beside it. */
@Component({
  selector: 'app-chat-files',
  imports: [AsideComponent, AsideTitleComponent, CloudComponent, TranslatePipe],
  template: `
    <app-aside>
      <app-aside-title [showBackButton]="true" (onBack)="back()" (onClose)="close()">{{
        'dashboard.chats.sidebar.chatFiles.head' | translate
      }}</app-aside-title>
      <app-cloud [chat]="chat()" [isSimplified]="true" />
    </app-aside>
  `,
  styles: `
    :host {
      display: contents;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatFilesComponent {
  readonly chat = input.required<Chat>();
  private readonly sidebar = inject(ChatMessagesSidebarService);

  protected back(): void {
    this.sidebar.setSidebar(ChatSidebarType.ChatInfo);
  }

  protected close(): void {
    this.sidebar.setSidebar(null);
  }
}
