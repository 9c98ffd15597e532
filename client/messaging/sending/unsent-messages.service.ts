import { Injectable, inject } from '@angular/core';
import type { Chat } from '@core/models/chats/chat';
import { GeoLocation, Message } from '@core/models/chats/message';
import { TolvarinService } from '@core/session/tolvarin.service';
import { PersistedCollection } from '@core/storage/persisted-collection';
import { StorageKey } from '@core/storage/storage-keys';
import { isSameChat } from '../chats/chat-records';
import type { ChatReference } from '../chats/chat.service';
import { makeOutgoingMessage } from './outgoing-message';

const keptFields = [
  'localId',
  'type',
  'text',
  'metaInfo',
  'microTime',
  'verification',
  'replyTo',
  'isForwarded',
  'hideLinks',
  'lostFiles',
] as const satisfies readonly (keyof Message)[];

interface UnsentMessage {
  /** Later ones have higher numbers, also those of one millisecond. */
  order: number;
  senderId: number;
  chat: ChatReference;
  position: Pick<GeoLocation, 'latitude' | 'longitude'> | null;
  message: Pick<Message, (typeof keptFields)[number]>;
}

/** Keeps what the user wrote, encrypted on this device, until the server has it or they delete it. */
@Injectable({ providedIn: 'root' })
export class UnsentMessagesService {
  private readonly session = inject(TolvarinService);
  private readonly stored = new PersistedCollection<UnsentMessage>(StorageKey.UnsentMessages);
  private lastOrder = 0;

  /** Files are too large to be kept: of them the names remain, so that the user knows what to pick again. */
  keep(message: Message, { type, id }: ChatReference): void {
    const { location, files, lostFiles } = message;
    const fields = Object.fromEntries(keptFields.map((name) => [name, message[name]]));
    const known = this.stored.get(message.localId);
    if (!known) this.lastOrder = Math.max(this.lastOrder + 1, Date.now());
    this.stored.set(message.localId, {
      order: known?.order ?? this.lastOrder,
      senderId: message.sender.id,
      chat: { type, id },
      position: location && { latitude: location.latitude, longitude: location.longitude },
      message: {
        ...(fields as UnsentMessage['message']),
        lostFiles: [...lostFiles, ...files.map(({ name }) => name)],
      },
    });
  }

  forget({ localId }: Message): void {
    this.stored.delete(localId);
  }

  /** In all chats, with those that are on their way. */
  count(): number {
    return this.stored.values().filter(({ senderId }) => senderId === this.session.userInfo?.id).length;
  }

  /** What an earlier run could not send to this chat, as failed messages. */
  of(chat: Chat): Message[] {
    const user = this.session.userInfo;
    return this.stored
      .values()
      .filter((unsent) => unsent.senderId === user?.id && isSameChat(unsent.chat, chat))
      .sort((a, b) => a.order - b.order)
      .map(({ message, position }) => {
        const { text, microTime } = message;
        const location = position && Object.assign(new GeoLocation(), position);
        const restored = makeOutgoingMessage(user, text, null, chat, { location });
        const time = new Date(microTime);
        const dayMicroTime = new Date(time).setHours(0, 0, 0, 0);
        return Object.assign(restored, message, { time, dayMicroTime, sendingError: true });
      });
  }
}
