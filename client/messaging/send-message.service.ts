import { Injectable } from '@angular/core';
import type { LinkPreview, Message } from '@core/models/message';
import type { ApiError } from '@core/request/api-error';
import { type Observable, of } from 'rxjs';

/** Turns a written message into a stored one. Called by the queue only; screens add to the queue. */
@Injectable({ providedIn: 'root' })
export class SendMessageService {
  /** Yields the stored message, or the given one marked `sendingError`. */
  async send(message: Message): Promise<Message> {
    return message;
  }

  /** What the server finds behind the links of a text, one result a link; nothing when the user wants no previews. */
  findUrls(_text: string): Observable<(LinkPreview | null | ApiError)[]> {
    return of([]);
  }
}
