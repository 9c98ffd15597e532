/*
 * Defines the notices table and plans entries in it, counted in whole days from now.
 */
import type { NoticeJson } from '../../client/base/protocol/server';
import type { State } from '../kernel/state';
import type { Store } from '../kernel/store';
import { unixNow } from '../kernel/clock';

export const noticeTables = (store: Store) => ({ notices: store.table<NoticeJson>('notices') });

const DAY = 24 * 3600;

/**
 * With days 7 and firstDay 2 the notice starts in two days and is valid until the ninth, since
 * valid counts from added.
 */
export function addNotice(state: State, message: string, days: number, firstDay = 0): void {
  const added = unixNow() + firstDay * DAY;
  state.notices.add({ product: 'tolvarin', message, added, valid: added + days * DAY });
}
