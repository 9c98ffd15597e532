import { Injectable } from '@angular/core';

/** Desktop notices. */
@Injectable({ providedIn: 'root' })
export class PushService {
  /** `source` is what the notice is about; a click on it opens that. */
  emit(_title: string, _body: string, _icon: string, _source: unknown): void {}

  /** Takes away the notice of a message that was read or deleted. */
  msgDeleted(_messageId: number): void {}
}
