import type { NoticeJson } from '@base/protocol/server';
import { integerOr, text, timeOrNone, type Loose } from '../reading';

/** What the operator tells the users of this client. */
export class Notice {
  id = 0;
  product = '';
  message = '';
  valid: Date | null = null;
  added: Date | null = null;

  deserialize(json: Loose<NoticeJson>): this {
    this.id = integerOr(json.id, 0);
    this.product = text(json.product);
    this.message = text(json.message);
    this.valid = timeOrNone(json.valid);
    this.added = timeOrNone(json.added);
    return this;
  }
}
