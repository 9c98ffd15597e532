/*
 * Lists the readers of the selected message, page by page, under a heading with their total. The
 * total and the rows come from separate requests, so the heading can name more people than are
 * loaded so far.
 */
import { ChangeDetectionStrategy, Component, inject, output } from '@angular/core';
import { MessageService } from '@api/messages/message.service';
import { User } from '@core/models/people/user';
import { AsideTitleComponent } from '@kit/panels/aside-title.component';
import { AsideComponent } from '@kit/panels/aside.component';
import { TranslatePipe } from '@ngx-translate/core';
import { PeopleListComponent } from './people-list.component';
import { selectedMessageList } from './selected-message-list';
import { seenCountOfSelected } from './seen-count';

/** Who has read the selected message, and when. */
@Component({
  selector: 'app-message-seen-list',
  imports: [AsideComponent, AsideTitleComponent, PeopleListComponent, TranslatePipe],
  template: `
    @let title = 'dashboard.chats.sidebar.messageInfo.seen' | translate;
    <app-aside>
      <app-aside-title [showBackButton]="true" [enableClose]="false" (onBack)="onClose.emit()">
        {{ title }} ({{ messageSeenTotal() }})
      </app-aside-title>
      <app-people-list [list]="list()" [label]="title" />
    </app-aside>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class MessageSeenListComponent {
  readonly onClose = output<void>();
  private readonly messages = inject(MessageService);

  protected readonly messageSeenTotal = seenCountOfSelected();
  /**
   * No version is given, so a restart comes with a new message id and not with further readers of
   * the same message.
   */
  protected readonly list = selectedMessageList({
    fetch: (id, offset, limit) => this.messages.listMessageSeenUsers(id, offset, limit),
    // A record holds the user's fields and the reading time side by side. The time is split off,
    // and the rest is copied onto a User instance, as the entry needs one.
    toEntry: ({ time, ...reader }) => ({ id: reader.id, user: Object.assign(new User(), reader), time }),
    failureLog:
      '[ERROR] MessageSeenListComponent.LoadBatchMessageSeenUsers() request /message/list_message_seen_users failed',
  });
}
