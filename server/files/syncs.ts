import { unixNow } from '../kernel/clock';
import type { State } from '../kernel/state';
import type { Space, SyncChangeRecord } from './tables';

/** Any change makes a device compare the whole folder, so one that was away for long needs only the latest. */
const MAX_CHANGES_PER_SYNC = 1000;

type Change = Pick<SyncChangeRecord, 'action' | 'file_id' | 'folder_id' | 'parent_folder_id' | 'name'>;

/** Lists a change for every sync whose folder holds the item, or held it before a move. */
export function noteSyncChange(state: State, space: Space, change: Change, formerParentId = 0): void {
  const syncs = state.syncsBySpace.get(space);
  if (!syncs.length) return;
  const around = new Set([change.parent_folder_id, formerParentId].flatMap((id) => withAncestors(state, id)));
  for (const { id: sync_id } of syncs.filter(({ folder_id }) => around.has(folder_id))) {
    state.syncChanges.add({ ...change, sync_id, action_time: unixNow() });
    if (state.syncChangesBySync.count(sync_id) > MAX_CHANGES_PER_SYNC)
      state.syncChanges.delete(state.syncChangesBySync.first(sync_id)!.id);
  }
}

export function deleteSync(state: State, syncId: number): void {
  for (const { id } of state.syncChangesBySync.get(syncId)) state.syncChanges.delete(id);
  state.syncs.delete(syncId);
}

function withAncestors(state: State, folderId: number): number[] {
  const ids: number[] = [];
  for (let folder = state.folders.get(folderId); folder; folder = state.folders.get(folder.parent_id))
    ids.push(folder.id);
  return ids;
}
