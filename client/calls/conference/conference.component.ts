/*
 * Chooses between the conference room, the join dialog and an empty state. The route's parameters
 * give the chat, and a new chat makes `showRoom` start over from whether the service holds a
 * conference. Joining shows the room at once and returns to the dialog if the room could not be
 * reached.
 */
import { ChangeDetectionStrategy, Component, computed, inject, linkedSignal, untracked } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ActivatedRoute } from '@angular/router';
import { ChatTypeEnum } from '@core/models/chats/chat';
import { integer } from '@core/models/reading';
import { IconComponent } from '@kit/icon/icon.component';
import { HeadMarkComponent } from '@kit/layout/head-mark.component';
import { TranslatePipe } from '@ngx-translate/core';
import { ConferenceJoinComponent } from './conference-join.component';
import { ConferenceService } from './conference.service';
import { ConferenceRoomComponent } from './room/conference-room.component';

/** The running conference, or else the dialog that leads into the one of the route's chat. */
@Component({
  selector: 'app-conference',
  imports: [
    ConferenceJoinComponent,
    ConferenceRoomComponent,
    HeadMarkComponent,
    IconComponent,
    TranslatePipe,
  ],
  template: `
    @if (showRoom()) {
      <app-conference-room />
    } @else if (chat(); as chat) {
      <app-conference-join [place]="chat" (join)="join(chat.id, chat.type)" />
    } @else {
      <app-head-mark />
      <div class="empty-state">
        <app-icon icon="videocam" />
        <h1>{{ 'dashboard.conference.none.title' | translate }}</h1>
        <p>{{ 'dashboard.conference.none.text' | translate }}</p>
      </div>
    }
  `,
  styles: `
    :host {
      position: relative;
      display: flex;
      flex-direction: column;
      align-items: center;
      justify-content: center;
      padding: var(--space-4);
    }

    app-head-mark {
      position: absolute;
      inset-block-start: var(--space-2);
      inset-inline-start: var(--space-4);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { class: 'sheet' },
})
export class ConferenceComponent {
  private readonly conference = inject(ConferenceService);
  /**
   * The router may keep this component when only the parameters change, so they are followed
   * rather than read once.
   */
  private readonly parameters = toSignal(inject(ActivatedRoute).params, { requireSync: true });

  protected readonly chat = computed(() => {
    const { chatType, chatId } = this.parameters();
    const id = integer(chatId);
    // A missing or zero id gives null and thus the empty state. Any `chatType` other than
    // "channel" counts as a conversation.
    return id
      ? { id, type: chatType === 'channel' ? ChatTypeEnum.Channel : ChatTypeEnum.Conversation }
      : null;
  });
  /** A room that the user has dropped out of stays until they leave it. */
  protected readonly showRoom = linkedSignal({
    source: this.chat,
    // Read untracked, so that `isHeld` turning false does not recompute this and take the room
    // away. Only a change of `chat` does.
    computation: () => untracked(this.conference.isHeld),
  });

  protected async join(chatId: number, chatType: ChatTypeEnum): Promise<void> {
    // Set before the request, so the room can show that it is connecting while the answer is
    // awaited.
    this.showRoom.set(true);
    // Compared with false on purpose: undefined means that a conference was already held or that
    // the user left meanwhile, and neither is a failure that should bring the dialog back.
    if ((await this.conference.joinRoomOfChat(chatId, chatType)) === false) this.showRoom.set(false);
  }
}
