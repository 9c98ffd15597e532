import { ChangeDetectionStrategy, Component } from '@angular/core';
import { IconComponent } from '@kit/icon/icon.component';
import { TranslatePipe } from '@ngx-translate/core';

/** The line above the oldest message that was unread when the chat was opened. */
@Component({
  selector: 'app-new-messages-label',
  imports: [IconComponent, TranslatePipe],
  template: '<app-icon icon="thinArrowBottom" />{{ "dashboard.chats.chat.newMessages" | translate }}',
  styles: `
    :host {
      display: flex;
      align-items: center;
      gap: var(--space-1);
      margin-block: 10px -6px;
      color: var(--news-text);
      font: var(--type-meta);
      font-weight: 700;
      --icon-ink: currentColor;
      /* copied with the messages, it would run into the next name */
      user-select: none;
    }

    :host::before {
      content: '';
      flex: 1;
      height: 1px;
      background: var(--news);
    }

    app-icon {
      width: 16px;
      height: 16px;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class NewMessagesLabelComponent {}
