import { Injectable, inject } from '@angular/core';
import { Router } from '@angular/router';
import { MessageService } from '@api/messages/message.service';
import { allPages } from '@api/page';
import { type Chat, type ChatReference, ChatTypeEnum } from '@core/models/chats/chat';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';
import { type Observable, filter, from, map, merge, switchMap, take, takeUntil } from 'rxjs';
import { ChatService } from '../chats/chat.service';
import { ObjectChangeSocketService } from '../events/object-change-socket.service';

const ARCHIVE_PAGE = 100;
/** What the user wrote last may bear this machine's time, from before it knew the server's. */
const CLOCK_TOLERANCE_MS = 86_400_000;

/** Takes chats out of the list that are archived, deleted or lost, and the user out of them. */
@Injectable({ providedIn: 'root' })
export class GoneChatsService {
  private readonly router = inject(Router);
  private readonly messages = inject(MessageService);
  private readonly chats = inject(ChatService);
  private readonly connection = inject(SocketConnectionService);

  @persistedField(StorageKey.LastUrl) private accessor lastUrl: string | undefined;
  /** When conversations came back from the archive: an answer to an earlier question may not know of it. */
  private readonly unarchivedAt = new Map<number, number>();

  constructor() {
    inject(ObjectChangeSocketService).conversationUnarchived$.subscribe(({ chat }) =>
      this.unarchivedAt.set(chat.id, performance.now()),
    );
  }

  conversationArchived(chat: Chat): void {
    if (!this.chats.activeChat || this.chats.isActiveChat(chat)) this.leaveChat();
    this.remove(chat);
  }

  channelDeleted(id: number): void {
    const channel = { id, type: ChatTypeEnum.Channel };
    const isActive = this.chats.isActiveChat(channel);
    this.remove(channel);
    if (isActive) this.leaveChat();
  }

  /**
   * The user may have archived conversations on another device during a disconnect. `missing` are those that the
   * server's list lacked, asked for at `askedAt`. Only the archive tells: however short that list is, the server may
   * have cut it. The one that the user is reading stays until they leave it.
   */
  dropArchived(missing: readonly Chat[], askedAt: number): void {
    this.archivedAmong(missing)
      .pipe(
        switchMap((archived) => merge(...archived.map((chat) => this.onceLeft(chat)))),
        filter(({ id }) => (this.unarchivedAt.get(id) ?? -Infinity) < askedAt),
        // Then the server is asked again.
        takeUntil(this.connection.reconnect$),
      )
      .subscribe((chat) => this.remove(chat));
  }

  private archivedAmong(missing: readonly Chat[]): Observable<readonly Chat[]> {
    const oldest = Math.min(...missing.map(({ lastAction }) => lastAction.getTime() || 0));
    const since = new Date(Math.max(oldest - CLOCK_TOLERANCE_MS, 0));
    const pages = allPages((offset) =>
      this.messages.getConversations({ limit: ARCHIVE_PAGE, offset, archive: true, since }),
    );
    return from(pages).pipe(
      map((archive) => {
        const ids = new Set(archive instanceof ApiError ? [] : archive.map(({ id }) => id));
        return missing.filter(({ id }) => ids.has(id));
      }),
    );
  }

  private onceLeft(chat: Chat): Observable<Chat> {
    return this.chats.activeChat$.pipe(
      filter((active) => !chat.is(active)),
      take(1),
      map(() => chat),
    );
  }

  private remove(chat: ChatReference): void {
    this.chats.removeChat(chat);
    // The chats page returns to the chat that was open last, which would bring this one back.
    const [, type, id] = /^\/chats\/messages\/(\w+)\/(\d+)/.exec(this.lastUrl ?? '') ?? [];
    if (type === chat.type && Number(id) === chat.id) this.lastUrl = undefined;
  }

  /** Who is in another area stays there. */
  private leaveChat(): void {
    if (this.router.url.startsWith('/chats')) void this.router.navigateByUrl('/chats');
    else this.chats.setActiveChat(null);
  }
}
