/*
 * Puts the simplified cloud view into a sidebar panel without handing it a chat. Its one output
 * asks the host to close the panel, and fires both from the title's close button and from an
 * effect that watches the active chat in the store.
 */
import { ChangeDetectionStrategy, Component, effect, inject, output } from '@angular/core';
import { selectActiveChat } from '@core/store/chats';
import { AsideTitleComponent } from '@kit/panels/aside-title.component';
import { AsideComponent } from '@kit/panels/aside.component';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { CloudComponent } from './cloud.component';

/** The user's own storage as a panel of the right sidebar, for as long as one of their chats is open. */
@Component({
  selector: 'app-chat-cloud',
  imports: [AsideComponent, AsideTitleComponent, CloudComponent, TranslatePipe],
  template: `
    <app-aside>
      <app-aside-title (onClose)="onClose.emit()">{{
        'dashboard.chats.sidebar.chatCloud.head' | translate
      }}</app-aside-title>
      <app-cloud [isSimplified]="true" />
    </app-aside>
  `,
  styles: `
    :host {
      display: contents;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatCloudComponent {
  readonly onClose = output<void>();

  constructor() {
    const activeChat = inject(Store).selectSignal(selectActiveChat);
    effect(() => {
      // Also runs once at the start, so a panel created without an active chat asks to be closed
      // right away.
      if (!activeChat()?.membership?.isMember) this.onClose.emit();
    });
  }
}
