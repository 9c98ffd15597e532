import { Injectable, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { MessageService } from '@api/messages/message.service';
import type { Chat } from '@core/models/chats/chat';
import type { ServerNotification } from '@core/models/server/server-notification';
import { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { NotificationActionsService } from '@messaging/notifications/notification-actions.service';
import { NotificationCenterService } from '@messaging/notifications/notification-center.service';
import { firstValueFrom } from 'rxjs';

/** The notification about a member who lacks the chat's key and has asked for it. */
export type KeyRequest = ServerNotification;

/** Hands a chat's key to members who ask for it. */
@Injectable({ providedIn: 'root' })
export class MissingKeysService {
  private readonly messages = inject(MessageService);
  private readonly center = inject(NotificationCenterService);
  private readonly actions = inject(NotificationActionsService);

  private readonly listed = toSignal(this.center.notifications$, { requireSync: true });

  /** Reads a signal: false once the request is served or declined, here or in the notification center. */
  isOpen(request: KeyRequest): boolean {
    return this.listed().some(({ id }) => id === request.id);
  }

  async listRequests(chat: Chat): Promise<KeyRequest[]> {
    if (!chat.encrypted) return [];
    const [members] = await Promise.all([
      firstValueFrom(this.messages.listChatMembersNotHavingKeys(chat.type, chat.id)),
      this.center.loadNext(0),
    ]);
    if (members instanceof ApiError) {
      console.error(
        '[ERROR]ChatComponent.notificationCenterService.notifications$.messageService.listChatMembersNotHavingKeys failed to list chat members without keys. ',
        members,
      );
      return [];
    }
    return this.center.notifications.filter(
      ({ content }) => content instanceof User && members.some(({ id }) => id === content.id),
    );
  }

  /** Gives each member all keys that they lack. A request goes away only when all of them arrived. */
  async serve(requests: readonly KeyRequest[]): Promise<void> {
    await Promise.all(requests.map((request) => this.actions.sendKeys(request)));
  }
}
