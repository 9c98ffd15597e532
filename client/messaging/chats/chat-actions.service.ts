import { Injectable, inject } from '@angular/core';
import { ChannelsService, type NewChannel } from '@api/channels/channels.service';
import { MessageService } from '@api/messages/message.service';
import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import {
  type Chat,
  type ChatHistorySharingTypes,
  type ChatReference,
  ChatTypeEnum,
  CryptoProperties,
} from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { ServerClockService } from '@core/request/server-clock.service';
import { RefusedSignatureService } from '@crypto/refused-signature.service';
import { type Observable, concatMap, firstValueFrom, map, tap } from 'rxjs';
import { ChatService } from './chat.service';
import { DepartedPeopleService } from './departed-people.service';
import { changed, unreadMark } from './chat-changes';

export type WantedChannel = Omit<NewChannel, 'cryptoProperties'> & {
  historySharing?: ChatHistorySharingTypes;
};

/** What the user does to a chat. It shows once the server has agreed, and they are told of a refusal. */
@Injectable({ providedIn: 'root' })
export class ChatActionsService {
  private readonly chats = inject(ChatService);
  private readonly messages = inject(MessageService);
  private readonly channels = inject(ChannelsService);
  private readonly departed = inject(DepartedPeopleService);
  private readonly clock = inject(ServerClockService);
  private readonly refusedSignature = inject(RefusedSignatureService);
  private readonly dialogs = inject(GlobalDialogMessageService);

  /** Yields null when the user cancelled, or was told why there is no conversation. */
  createConversation(members: readonly User[]): Observable<Chat | null> {
    const askedAt = performance.now();
    return this.messages.createConversation(members).pipe(
      concatMap(async (conversation) => {
        if (conversation instanceof ApiError) {
          if (!(await this.departed.explain(conversation, members))) this.tellWhyNotCreated(conversation);
          return null;
        }
        if (!conversation) return null;
        return this.chats.takeRecords([changed(conversation, { lastAction: this.now() })], askedAt)[0];
      }),
    );
  }

  /** The form that asks for the channel tells of a refusal. */
  createChannel({ historySharing, ...wanted }: WantedChannel): Observable<Chat | ApiError> {
    const cryptoProperties = new CryptoProperties();
    if (historySharing) cryptoProperties.shareHistory = historySharing;
    // Left out, "visible" would stand for false, and a public channel would be created hidden.
    const visible = wanted.visible ?? null;
    const askedAt = performance.now();
    return this.channels.create({ ...wanted, visible, cryptoProperties }).pipe(
      tap((channel) => {
        if (channel instanceof ApiError) return;
        this.chats.takeRecords([changed(channel, { lastActivity: this.now() })], askedAt);
      }),
    );
  }

  /** Takes a channel that the user has joined. One that was not listed comes to the top. */
  addChannel(channel: Chat): Chat {
    const isListed = this.chats.findChat(channel.id, ChatTypeEnum.Channel);
    const record = isListed ? channel : changed(channel, { lastAction: this.now() });
    return this.chats.takeRecords([record], performance.now())[0];
  }

  /** The user has just written there, which brings the chat to the top. */
  noteWriting(chat: ChatReference): void {
    const now = this.now();
    this.chats.changeChat(chat, () => ({ lastActivity: now, lastAction: now }));
  }

  archiveConversation(chat: Chat): Observable<true | ApiError> {
    return this.messages.archiveConversation(chat.id).pipe(
      tap((result) => {
        if (result !== true) return this.dialogs.showToastFailure(result);
        if (this.chats.isActiveChat(chat)) this.chats.setActiveChat(null);
        this.chats.removeChat(chat);
      }),
    );
  }

  enableNotifications(chat: Chat): Observable<true | ApiError> {
    return this.messages.enableNotifications(chat).pipe(
      tap((result) => {
        if (result === true) this.setMuted(chat, null);
        else this.dialogs.showToastFailure(result);
      }),
    );
  }

  /** Mutes the chat for so many seconds. */
  disableNotifications(chat: Chat, duration: number): Observable<true | ApiError> {
    return this.messages.disableNotifications(chat, duration).pipe(
      map((end) => {
        if (end instanceof ApiError) {
          this.dialogs.showToastFailure(end);
          return end;
        }
        this.setMuted(chat, end ?? new Date(Date.now() + duration * 1000));
        return true;
      }),
    );
  }

  toggleFavorite(chat: Chat): void {
    const isFavorite = !chat.isFavorite;
    this.messages.setFavorite(chat, isFavorite).subscribe((result) => {
      if (result === true) this.chats.changeChat(chat, () => ({ isFavorite }));
      else this.dialogs.showToastFailure(result);
    });
  }

  markChatAsUnread(type: ChatTypeEnum, id: number): void {
    this.messages.markChatAsUnread(type, id).subscribe((result) => {
      if (result === true) return void this.chats.changeChat({ type, id }, unreadMark(true));
      console.error(
        `[ERROR] ChatService.markChatAsUnread failed to mark chat with id ${id} as unread with short message ${result.shortMessage}`,
      );
      this.dialogs.showToastFailure(result);
    });
  }

  async markChatAsRead(chat: Chat): Promise<void> {
    if (!(await this.resetUnreadMessagesByServer(chat)))
      this.dialogs.showToastError(GlobalErrorKey.GeneralRequestError);
  }

  /**
   * Asking for no messages makes the server count all as read, of which an event tells. Yields whether it did; nobody
   * is told of a refusal, as this also happens by itself.
   */
  async resetUnreadMessagesByServer(chat: Chat): Promise<boolean> {
    const answer = await firstValueFrom(this.messages.getMessages(chat, { limit: 0, offset: 0 }));
    return !(answer instanceof ApiError);
  }

  /** Chats are sorted by the server's time, and this machine's clock may be far from it. */
  private now(): Date {
    return this.clock.toServerTime(new Date());
  }

  private setMuted(chat: Chat, muted: Date | null): void {
    this.chats.changeChat(chat, () => ({ muted }));
    this.chats.applyChanges();
  }

  private tellWhyNotCreated(refusal: ApiError): void {
    if (this.refusedSignature.explain(refusal)) return;
    const isForbidden = ['no_permission', 'access_to_user_not_allowed'].includes(refusal.shortMessage ?? '');
    this.dialogs.showFailure(
      refusal,
      isForbidden ? GlobalErrorKey.NoPermissionCreateChat : GlobalErrorKey.Unknown,
    );
  }
}
