import { Injectable } from '@angular/core';
import { type Chat, chatKey } from '@core/models/chats/chat';

type ChatReference = Pick<Chat, 'id' | 'type'>;

/** Files that wait for the next upload dialog of their chat, and of no other. */
@Injectable({ providedIn: 'root' })
export class PendingUploadsService {
  private readonly waiting = new Map<string, File[]>();

  /** The dialog opens when the chat's address carries the query "openFileUpload". */
  offer(chat: ChatReference, files: readonly File[]): void {
    this.waiting.set(chatKey(chat), [...this.take(chat), ...files]);
  }

  take(chat: ChatReference): File[] {
    const files = this.waiting.get(chatKey(chat)) ?? [];
    this.waiting.delete(chatKey(chat));
    return files;
  }
}
