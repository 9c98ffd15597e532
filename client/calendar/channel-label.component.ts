/*
 * Labels a channel with its name, preceded by initials if it has a groupId and by a hash icon
 * otherwise; the initials are hidden from screen readers, which would otherwise read them before
 * the full name.
 */
import { ChangeDetectionStrategy, Component, input } from '@angular/core';
import type { Chat } from '@core/models/chats/chat';
import { IconComponent } from '@kit/icon/icon.component';
import { ContactGroupNamePipe } from '@kit/text/contact-group-name.pipe';

/** A channel's name behind a hash, or behind the initials of its contact group. */
@Component({
  selector: 'app-channel-label',
  imports: [ContactGroupNamePipe, IconComponent],
  template: `
    @if (channel().groupId) {
      <b aria-hidden="true">{{ channel().name | contactGroupName }}</b>
    } @else {
      <app-icon icon="hash" />
    }
    <bdi class="cut">{{ channel().name }}</bdi>
  `,
  styles: `
    :host {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      min-width: 0;
    }
    app-icon {
      width: 16px;
      height: 16px;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChannelLabelComponent {
  readonly channel = input.required<Chat>();
}
