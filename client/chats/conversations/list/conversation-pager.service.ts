import { Injectable, inject, signal } from '@angular/core';
import { MessageService } from '@api/messages/message.service';
import { ENDLESS } from '@api/page';
import type { Chat } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { ConversationActionType } from '@core/store/chats';
import { ChatService } from '@messaging/chats/chat.service';
import { DataManagerService } from '@messaging/data-load/data-manager.service';
import { ObjectChangeSocketService } from '@messaging/events/object-change-socket.service';
import { ObjectChangeEvent } from '@messaging/events/object-changes';
import { Actions, ofType } from '@ngrx/effects';
import { filter, firstValueFrom, merge } from 'rxjs';

const PAGE_SIZE = 20;

/**
 * Brings the user's older conversations into the store. It counts what the server has sent: the store also holds
 * conversations that a link or a search has brought, and lacks those that nobody is left in.
 */
@Injectable({ providedIn: 'root' })
export class ConversationPager {
  private readonly messages = inject(MessageService);
  private readonly chats = inject(ChatService);

  readonly conversationsListReachedEnd = signal(false);
  private offset = inject(DataManagerService).conversationsReceived;
  private running?: Promise<Chat[] | ApiError>;

  constructor() {
    // Those behind a conversation that was archived or deleted, or is a favourite no more, have moved up by one.
    merge(
      inject(Actions).pipe(ofType(ConversationActionType.REMOVE_CONVERSATION)),
      inject(ObjectChangeSocketService).chat$.pipe(
        filter(({ change }) => change === ObjectChangeEvent.FavoriteChanged),
      ),
    ).subscribe(() => (this.offset = Math.max(0, this.offset - 1)));
  }

  /** Yields what the store lacked; pages without anything new are passed over. Two callers at a time share one page. */
  loadNextConversations(): Promise<Chat[] | ApiError> {
    return (this.running ??= this.load().finally(() => (this.running = undefined)));
  }

  private async load(): Promise<Chat[] | ApiError> {
    while (!this.conversationsListReachedEnd()) {
      const askedAt = performance.now();
      const page = await firstValueFrom(
        this.messages.getConversations({ limit: PAGE_SIZE, offset: this.offset, archive: false }),
      );
      if (page instanceof ApiError) return page;
      this.offset += page.received;
      this.conversationsListReachedEnd.set(page.received < PAGE_SIZE || this.offset >= ENDLESS);
      const known = new Set(this.chats.conversations.map(({ id }) => id));
      const added = this.chats.takeRecords(page.items, askedAt).filter(({ id }) => !known.has(id));
      if (added.length) return added;
    }
    return [];
  }
}
