import type { BroadcastListJson } from '../../client/base/protocol/messages';
import type { Store } from '../kernel/store';

/** People to whom one user writes all at once, without their seeing each other. */
export interface BroadcastListRecord extends Omit<BroadcastListJson, 'lastAction' | 'member_count'> {
  member_ids: number[];
  last_action: number;
}

/** One message to a list. Its first delivered copy stands for it, so its id is never that of another message. */
export interface BroadcastRecord {
  id: number;
  list_id: number;
  message_id: number;
}

export function broadcastTables(store: Store) {
  const broadcastLists = store.table<BroadcastListRecord>('broadcast_lists');
  const broadcasts = store.table<BroadcastRecord>('broadcasts');
  return {
    broadcastLists,
    broadcastListsByUser: broadcastLists.index((list) => list.user_id),
    broadcasts,
    broadcastsByList: broadcasts.index((broadcast) => broadcast.list_id),
  };
}
