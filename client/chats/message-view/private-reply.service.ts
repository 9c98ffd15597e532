import { Injectable, inject } from '@angular/core';
import { MessageService } from '@api/messages/message.service';
import { ENDLESS } from '@api/page';
import { UsersService } from '@api/users/users.service';
import type { Chat } from '@core/models/chats/chat';
import { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { ChatActionsService } from '@messaging/chats/chat-actions.service';
import { ChatService } from '@messaging/chats/chat.service';
import { firstValueFrom } from 'rxjs';

const PAGE = 20;

/** Finds the place for an answer that only one person shall read. */
@Injectable({ providedIn: 'root' })
export class PrivateReplyService {
  private readonly chats = inject(ChatService);
  private readonly chatActions = inject(ChatActionsService);
  private readonly messages = inject(MessageService);
  private readonly users = inject(UsersService);

  /** The conversation with this person alone, made if there is none. Null: the user was told why not, or cancelled. */
  async conversationWith({ id }: User): Promise<Chat | null> {
    // A group that they belong to would show the answer to others.
    const isWithThemAlone = ({ partner }: Chat) => partner?.id === id;
    const known = this.chats.conversations.find(isWithThemAlone);
    if (known) return known;
    for (let offset = 0; offset < ENDLESS; offset += PAGE) {
      const askedAt = performance.now();
      const page = await firstValueFrom(this.messages.getConversations({ limit: PAGE, offset }));
      if (page instanceof ApiError) return this.fail();
      const found = this.chats.takeRecords(page.items, askedAt).find(isWithThemAlone);
      if (found) return found;
      if (page.received < PAGE) break;
    }
    const user = await firstValueFrom(this.users.info(id, true));
    if (!(user instanceof User)) return this.fail();
    return firstValueFrom(this.chatActions.createConversation([user]));
  }

  private fail(): null {
    console.error(
      '[ERROR] ChatComponent.replyInPrivateOnMsg request /message/createEncryptedConversation failed',
    );
    return null;
  }
}
