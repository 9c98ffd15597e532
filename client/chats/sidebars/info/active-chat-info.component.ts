/*
 * Hands the store's active chat to the chat information and renders nothing while there is none;
 * it provides its own ChatInfoService, so an instance created beneath it is separate from those of
 * other hosts and ends with this component.
 */
import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { selectActiveChat } from '@core/store/chats';
import { Store } from '@ngrx/store';
import { ChatInfoService } from '../bookmarks/chat-info.service';
import { ChatInfoComponent } from './chat-info.component';

/** The information on whichever chat is open, for the frame's right sidebar. */
@Component({
  selector: 'app-active-chat-info',
  imports: [ChatInfoComponent],
  template: `
    @if (activeChat(); as chat) {
      <app-chat-info [chat]="chat" />
    }
  `,
  styles: ':host { display: contents; }',
  providers: [ChatInfoService],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ActiveChatInfoComponent {
  protected readonly activeChat = inject(Store).selectSignal(selectActiveChat);
}
