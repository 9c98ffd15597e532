/*
 * Puts the simplified cloud view into a chat panel and passes the given chat on to it.
 */
import { ChangeDetectionStrategy, Component, input } from '@angular/core';
import type { Chat } from '@core/models/chats/chat';
import { ChatPanelComponent } from '@widgets/chat-panel/chat-panel.component';
import { CloudComponent } from './cloud.component';

/** The storage of a chat, as a panel beside it. */
@Component({
  selector: 'app-chat-files',
  imports: [ChatPanelComponent, CloudComponent],
  template: `
    <app-chat-panel heading="dashboard.chats.sidebar.chatFiles.head">
      <app-cloud [chat]="chat()" [isSimplified]="true" />
    </app-chat-panel>
  `,
  styles: ':host { display: contents; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatFilesComponent {
  /**
   * The parent has to bind it: Angular throws if a required input is read before it has a value.
   */
  readonly chat = input.required<Chat>();
}
