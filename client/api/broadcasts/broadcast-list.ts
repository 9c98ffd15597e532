import type { BroadcastListJson } from '@base/protocol/messages';
import { integer, integerOrZero, modelOf, text } from '@core/models/reading';

/** A named list of people to whom the user sends one message each. */
export class BroadcastList extends modelOf<BroadcastListJson>()({
  id: integer,
  userId: integer,
  name: text,
  /** unix seconds, like `lastAction` */
  created: integer,
  lastAction: ['lastAction', integer],
  membersCount: ['member_count', integerOrZero],
}) {}
