import type { State } from '../kernel/state';
import type { Store } from '../kernel/store';
import { unixNow } from '../kernel/clock';

/** What the operator announces to every client, signed in or not. */
export interface NoticeRecord {
  id: number;
  product: string;
  message: string;
  /** Unix seconds until which it is shown. */
  valid: number;
  /** Not before. */
  added: number;
}

export const noticeTables = (store: Store) => ({ notices: store.table<NoticeRecord>('notices') });

const DAY = 24 * 3600;

export function addNotice(state: State, message: string, days: number, firstDay = 0): void {
  const added = unixNow() + firstDay * DAY;
  state.notices.add({ product: 'tolvarin', message, added, valid: added + days * DAY });
}
