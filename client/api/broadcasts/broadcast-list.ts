import type { BroadcastListJson } from '@base/protocol/messages';
import { integer, integerOr, text, type Loose } from '@core/models/reading';

/** A named list of people to whom the user sends one message each. */
export class BroadcastList {
  id: number | null = null;
  userId: number | null = null;
  name = '';
  /** unix seconds, like `lastAction` */
  created: number | null = null;
  lastAction: number | null = null;
  membersCount = 0;

  deserialize(json: Loose<BroadcastListJson>): this {
    this.id = integer(json?.id);
    this.userId = integer(json?.user_id);
    this.name = text(json?.name);
    this.created = integer(json?.created);
    this.lastAction = integer(json?.lastAction);
    this.membersCount = integerOr(json?.member_count, 0);
    return this;
  }
}
