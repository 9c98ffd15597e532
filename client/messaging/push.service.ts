import { Injectable } from '@angular/core';
import type { Chat } from '@core/models/chat';
import { Subject } from 'rxjs';

/** Desktop notices: raises them, takes them away, and opens what a clicked one is about. */
@Injectable({ providedIn: 'root' })
export class PushService {
  /** What a click leads to while a form is open that it would throw away; run it once the user has agreed. */
  readonly navigationRequest$ = new Subject<() => void>();

  /** `source` is what the notice is about; a click on it opens that. */
  emit(_title: string, _body: string, _icon: string, _source: unknown): void {}

  /** Takes away the notice of a message that was read or deleted. */
  msgDeleted(_messageId: number): void {}

  /** Sends an answer typed into a notice. */
  onReply(_chat: Chat, _text: string): void {}
}
