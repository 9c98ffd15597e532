import { Injectable, inject } from '@angular/core';
import { ApiNotificationsService } from '@api/account/api-notifications.service';
import { MessageService } from '@api/messages/message.service';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { NotificationType } from '@core/models/server/server-notification';
import { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { KeyHandlerService } from '@crypto/key-handler.service';
import { firstValueFrom } from 'rxjs';

/** A member who lacks the chat's key and has asked for it. */
export interface KeyRequest {
  member: User;
  notificationId: number;
}

/** Hands a chat's key to members who ask for it. */
@Injectable({ providedIn: 'root' })
export class MissingKeysService {
  private readonly messages = inject(MessageService);
  private readonly notifications = inject(ApiNotificationsService);
  private readonly keys = inject(KeyHandlerService);

  async listRequests(chat: Chat): Promise<KeyRequest[]> {
    if (!chat.encrypted) return [];
    const [members, notifications] = await Promise.all([
      firstValueFrom(this.messages.listChatMembersNotHavingKeys(chat.type, chat.id)),
      firstValueFrom(this.notifications.get()),
    ]);
    if (members instanceof ApiError) {
      console.error(
        '[ERROR]ChatComponent.notificationCenterService.notifications$.messageService.listChatMembersNotHavingKeys failed to list chat members without keys. ',
        members,
      );
      return [];
    }
    if (notifications instanceof ApiError) return [];
    return notifications.flatMap(({ id: notificationId, type, content }) => {
      const isRequest = type === NotificationType.KeyRequest && content instanceof User;
      const member = isRequest ? members.find(({ id }) => id === content.id) : undefined;
      return member ? [{ member, notificationId }] : [];
    });
  }

  /** Gives each member all keys that he lacks. A request goes away only when all of them arrived. */
  async serve(requests: readonly KeyRequest[]): Promise<void> {
    await Promise.all(
      requests.map(async ({ member, notificationId }) => {
        const { channels, conversations } = await firstValueFrom(this.keys.getMissingKeys(member.id));
        const handedOver = await Promise.all([
          ...channels.map((entry) => this.keys.sendKeys(entry, ChatTypeEnum.Channel)),
          ...conversations.map((entry) => this.keys.sendKeys(entry, ChatTypeEnum.Conversation)),
        ]);
        if (handedOver.length && handedOver.every((isDone) => isDone))
          await firstValueFrom(this.notifications.delete(notificationId));
      }),
    );
  }
}
