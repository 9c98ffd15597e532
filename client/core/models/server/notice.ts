import type { NoticeJson } from '@base/protocol/server';
import { integerOrZero, modelOf, text, timeOrNone } from '../reading';

/** What the operator tells the users of this client. */
export class Notice extends modelOf<NoticeJson>()({
  id: integerOrZero,
  product: text,
  message: text,
  valid: timeOrNone,
  added: timeOrNone,
}) {}
