/*
 * Wraps the tag requests: listing and creating yield `MessageTag` models, while tying a tag to a
 * message or untying it yields just true. Nothing is cached here, so a caller that shows tags
 * updates its own copy after a change.
 */
import { Injectable } from '@angular/core';
import { MessageTag } from '@core/models/chats/message';
import { listOf, model } from '@core/models/reading';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import type { Observable } from 'rxjs';
import { holds } from '../success';

@Injectable({ providedIn: 'root' })
export class TagsService extends BaseApiService {
  listing(): Observable<MessageTag[] | ApiError> {
    return this.call('/tags/listing', {}, (p) => listOf(MessageTag, p.tags));
  }

  create(name: string): Observable<MessageTag | ApiError> {
    return this.call('/tags/create', { tag_name: name }, (p) => required(model(MessageTag, p.tag)));
  }

  addToMessage(tagId: number, messageId: number): Observable<true | ApiError> {
    // `holds` throws when `message` is missing or falsy, so true is the only value read from an
    // answer.
    return this.call('/tags/addToMessage', { tag_id: tagId, message_id: messageId }, (p) => holds(p.message));
  }

  removeFromMessage(tagId: number, messageId: number): Observable<true | ApiError> {
    return this.call('/tags/removeFromMessage', { tag_id: tagId, message_id: messageId }, (p) =>
      holds(p.message),
    );
  }
}
