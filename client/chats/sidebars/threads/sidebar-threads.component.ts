import { ChangeDetectionStrategy, Component, inject, output } from '@angular/core';
import { selectActiveThread } from '@core/store/message-panels';
import { AsideTitleComponent } from '@kit/panels/aside-title.component';
import { AsideComponent } from '@kit/panels/aside.component';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { QuotedMessagesService } from '../../message-view/bubble/quoted-messages.service';
import { ChatComponent } from '../../message-view/chat.component';

/** A thread as a chat of its own, in the frame's right sidebar. */
@Component({
  selector: 'app-sidebar-threads',
  imports: [AsideComponent, AsideTitleComponent, ChatComponent, TranslatePipe],
  template: `
    <app-aside>
      <app-aside-title (onBack)="onClose.emit()" (onClose)="onClose.emit()">{{
        'dashboard.chats.sidebar.threads.head' | translate
      }}</app-aside-title>
      <!-- Threads have no id that would tell one from another: each gets a new view. -->
      @for (thread of [chat()]; track thread?.threadStart?.id) {
        @if (thread) {
          <app-chat [chat]="thread" />
        }
      }
    </app-aside>
  `,
  styles: `
    :host {
      display: contents;
    }

    app-chat {
      height: 100%;
    }
  `,
  providers: [QuotedMessagesService],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SidebarThreadsComponent {
  /**
   * Back and close both end here. The component only reports the wish and leaves the store
   * untouched, so whoever listens must end the thread.
   */
  readonly onClose = output<void>();

  protected readonly chat = inject(Store).selectSignal(selectActiveThread);
}
