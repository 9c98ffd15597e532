/*
 * Lists the people who like the selected message, page by page, and lets the user withdraw their
 * own like. The message signal of the selection service drives it all: its id decides which list
 * is used, and its like fields decide when that list is loaded again. Taking a like back therefore
 * does not touch the list here.
 */
import { ChangeDetectionStrategy, Component, computed, inject, output } from '@angular/core';
import { MessageService } from '@api/messages/message.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { AsideTitleComponent } from '@kit/panels/aside-title.component';
import { AsideComponent } from '@kit/panels/aside.component';
import { TranslatePipe } from '@ngx-translate/core';
import { MessageActionsService } from '../actions/message-actions.service';
import { MessageSelectionService } from '../actions/message-selection.service';
import { PeopleListComponent } from './people-list.component';
import { selectedMessageList } from './selected-message-list';

/** Who liked the selected message. The user's own row takes the like back. */
@Component({
  selector: 'app-message-reactions',
  imports: [AsideComponent, AsideTitleComponent, PeopleListComponent, TranslatePipe],
  template: `
    @let title = 'dashboard.chats.sidebar.messageInfo.likes' | translate;
    <app-aside>
      <app-aside-title [showBackButton]="true" [enableClose]="false" (onBack)="onClose.emit()">
        {{ title }} ({{ message()?.likes }})
      </app-aside-title>
      @if (message()?.likes) {
        <app-people-list
          [list]="list()"
          [label]="title"
          [removableId]="currentUserId"
          (remove)="undoReaction()"
        />
      } @else {
        <p>{{ 'dashboard.chats.sidebar.messageReactions.noReactions' | translate }}</p>
      }
    </app-aside>
  `,
  styles: `
    p {
      padding: var(--space-8) var(--space-4);
      color: var(--text-faint);
      text-align: center;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class MessageReactionsComponent {
  readonly onClose = output<void>();
  private readonly messages = inject(MessageService);
  private readonly actions = inject(MessageActionsService);

  /**
   * Read once at creation. It is matched with the entries' ids, which is why toEntry uses the
   * user's id.
   */
  protected readonly currentUserId = inject(TolvarinService).userInfo?.id;
  protected readonly message = inject(MessageSelectionService).message;
  /**
   * The version joins count and own like into one string, so going from "3 true" to "2 false"
   * restarts the list, while a change to other fields of the message gives an equal string and no
   * request.
   */
  protected readonly list = selectedMessageList({
    fetch: (id, offset, limit) => this.messages.listMessageLikes(id, offset, limit),
    toEntry: ({ user, likedAt }) => ({ id: user.id, user, time: likedAt }),
    failureLog:
      '[ERROR] MessageReactionsComponent.LoadBatchMessageReactionUsers() request /message/list_likes failed',
    version: computed(() => `${this.message()?.likes} ${this.message()?.liked}`),
  });

  /**
   * A falsy result from unlike means failure and is logged. Without a selected message nothing is
   * sent.
   */
  protected async undoReaction(): Promise<void> {
    const message = this.message();
    if (message && !(await this.actions.unlike(message)))
      console.error('[ERROR] MessageReactionsComponent.undoReaction() request /message/unlike failed');
  }
}
