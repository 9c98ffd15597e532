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
  added: number;
}

export const noticeTables = (store: Store) => ({ notices: store.table<NoticeRecord>('notices') });

export function addNotice(state: State, message: string, days: number): void {
  const added = unixNow();
  state.notices.add({ product: 'tolvarin', message, added, valid: added + days * 24 * 3600 });
}
