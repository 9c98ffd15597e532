/*
 * Requests access to the conference room of a chat and links that invite people to it. `create`
 * comes first: its answer joins the room, read into a model, with the access token, and the id of
 * that room is what `invite` takes. Either method may yield an `ApiError` in place of its result.
 */
import type { ConferenceRoomJson } from '@base/protocol/calls';
import { Injectable } from '@angular/core';
import type { ChatTypeEnum } from '@core/models/chats/chat';
import { integerOrZero, modelOf, text } from '@core/models/reading';
import { type ApiError, required } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import { jsonIfGiven } from '@core/request/form';
import type { Observable } from 'rxjs';

export enum ConferenceEncryptionType {
  None = 'none',
}

/**
 * The table gives one reader per field, and `deserialize` in `create` works from it.
 */
export class ConferenceRoom extends modelOf<ConferenceRoomJson>()({
  id: integerOrZero,
  name: text,
  /** The address of the conference server. */
  roomUrl: text,
}) {}

export interface ConferenceAccess {
  conference: ConferenceRoom;
  accessToken: string;
}

@Injectable({ providedIn: 'root' })
export class ConferencesService extends BaseApiService {
  /** The room of a chat, whether or not somebody is in it already. */
  create(chatId: number, chatType: ChatTypeEnum): Observable<ConferenceAccess | ApiError> {
    // Callers have no say in the encryption type, as the enum holds a single value.
    const fields = { chat_id: chatId, chat_type: chatType, encryption_type: ConferenceEncryptionType.None };
    return this.call('/conference/create', fields, (p) => ({
      conference: new ConferenceRoom().deserialize(required(p.conference_room)),
      accessToken: text(required(p.access_token)),
    }));
  }

  /** Yields the link to the room. Without users it invites nobody. */
  invite(roomId: number, userIds?: readonly number[]): Observable<string | ApiError> {
    const fields = { room_id: roomId, user_ids: jsonIfGiven(userIds) };
    return this.call('/conference/invite', fields, (p) => text(required(p.invite_url)));
  }
}
