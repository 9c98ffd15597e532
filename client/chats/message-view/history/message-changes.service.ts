import { Injectable, inject } from '@angular/core';
import { MessageService } from '@api/messages/message.service';
import type { Chat } from '@core/models/chats/chat';
import { Message } from '@core/models/chats/message';
import { FileChangeAction } from '@core/models/files/storage-quota';
import { PeopleService } from '@messaging/chats/people.service';
import { MessageChangedSocketService } from '@messaging/events/message-changed-socket.service';
import { ObjectChangeSocketService } from '@messaging/events/object-change-socket.service';
import { type LocationNotice, ObjectChangeEvent } from '@messaging/events/object-changes';
import { EMPTY, type Observable, Subject, filter, map, merge, concatMap } from 'rxjs';
import { LocationDecryptionService } from './location-decryption.service';
import {
  type MessageChange,
  deletion,
  fileDeletion,
  liking,
  locationEnd,
  locationMove,
  newVersion,
  renaming,
  setting,
} from './message-changes';

/** Tells every list of messages, whatever screen shows it, what happens to them elsewhere. */
@Injectable({ providedIn: 'root' })
export class MessageChangesService {
  private readonly messages = inject(MessageService);
  private readonly changedMessages = inject(MessageChangedSocketService);
  private readonly objectChanges = inject(ObjectChangeSocketService);
  private readonly locations = inject(LocationDecryptionService);
  private readonly people = inject(PeopleService);

  private readonly published$ = new Subject<MessageChange>();

  /** For the user's own changes. Each sets a value and never toggles it: its push event may arrive as well. */
  publish(change: MessageChange): void {
    this.published$.next(change);
  }

  /** `holds` spares questions about messages that the list neither has nor awaits. */
  select(chat: Chat | null, holds: (id: number) => boolean): Observable<MessageChange> {
    const { objectChanges } = this;
    return merge(
      this.published$,
      this.people.changed$.pipe(map(renaming)),
      objectChanges.messageDeleted$.pipe(map(({ id, deletedByManager }) => deletion(id, deletedByManager))),
      objectChanges.messageFlagChange$.pipe(map(({ message: { id, flagged } }) => setting(id, { flagged }))),
      objectChanges.messageLikeChange$.pipe(
        filter(({ message }) => holds(message.id)),
        // One after the other: an earlier count that comes late would stay.
        concatMap(({ message }) => this.readLikes(message)),
      ),
      objectChanges.fileChanged$.pipe(
        filter(({ action }) => action === FileChangeAction.Deleted),
        map(({ file }) => fileDeletion(file)),
      ),
      this.messages.messageDecrypted.pipe(map(newVersion)),
      chat ? this.changedMessages.select(chat).pipe(map(newVersion)) : EMPTY,
      objectChanges.liveLocationChange$.pipe(
        filter(({ location }) => holds(location.messageId ?? NaN)),
        concatMap((notice) => this.readLocation(notice, chat)),
        filter((change) => change !== null),
      ),
    );
  }

  /** The event counts the likes; whether the user's own is among them, only the server's copy says. */
  private readLikes({ id, hash, likes }: Message): Observable<MessageChange> {
    return this.messages
      .hash(hash)
      .pipe(map((own) => liking(id, own instanceof Message ? { likes, liked: own.liked } : { likes })));
  }

  /** A move that cannot be decrypted leaves the marker where it is. */
  private async readLocation(
    { location, change }: LocationNotice,
    chat: Chat | null,
  ): Promise<MessageChange | null> {
    const id = location.messageId!;
    if (change !== ObjectChangeEvent.Updated) return locationEnd(id, location.end);
    const moved = await this.locations.decrypt(location, chat);
    return moved.encrypted && !moved.decrypted ? null : locationMove(id, moved);
  }
}
