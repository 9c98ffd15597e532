import { Injectable } from '@angular/core';
import { type Chat, type ChatReference, ChatTypeEnum } from '@core/models/chats/chat';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';

/** Remembers where the user asked for access: the server forgets a request that is declined. */
@Injectable({ providedIn: 'root' })
export class AccessRequestsService {
  /** Ids of channels, until the user is let in. */
  @persistedField(StorageKey.AccessRequests) private accessor requests: readonly number[] = [];

  learn({ id, type, membership: { isMember, joined } }: Chat): void {
    if (type !== ChatTypeEnum.Channel) return;
    const isKnown = this.requests.includes(id);
    if (isMember && isKnown) this.requests = this.requests.filter((known) => known !== id);
    if (!isMember && joined && !isKnown) this.requests = [...this.requests, id];
  }

  /** Of a channel in which the user neither is nor asks to be. */
  isDeclined({ id }: ChatReference): boolean {
    return this.requests.includes(id);
  }
}
