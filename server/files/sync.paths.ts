/*
 * Answers the requests with which devices keep local folders in step with cloud folders. A device
 * binds a folder to a path, reads the tree together with the highest change id, and from then on
 * asks for changes above that id. The bindings lie in `state.syncs`; the changes are noted
 * elsewhere, by `noteSyncChange`, and go away with their sync.
 */
import { boolean, integer, limitedText, optional } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { toolsOfUser } from '../marketplace/access';
import { mayOpenSpace, requireFolder, requireSpace } from './access';
import { tellSync } from './events';
import { spaceType } from './files.paths';
import { deleteSync } from './syncs';
import type { SyncRecord } from './tables';
import { folderView, syncView, treeView } from './views';

/**
 * A missing sync and somebody else's get the same refusal, so ids cannot be probed.
 */
function requireOwnSync({ state, user }: Call, id: number): Readonly<SyncRecord> {
  const sync = state.syncs.get(id);
  return sync?.user_id === user.id ? sync : refuse('no_permission', 'There is no such sync');
}

// A sync whose storage the user may no longer open is left out of the list but not deleted.
path('/folder/list_syncs', {}, (call) => ({
  syncs: call.state.syncsByUser
    .get(call.user.id)
    .filter(({ space }) => mayOpenSpace(call, space))
    .map(syncView),
}));

// A device binds a cloud folder to one local folder: a new path takes the place of the old one.
path(
  '/folder/set_sync_status',
  { folder_id: integer, path: limitedText(4096), path_exists: optional(boolean) },
  (call, { folder_id, path, path_exists = true }) => {
    const { state, user } = call;
    const { device_id } = call.device;
    const folder = requireFolder(call, folder_id);
    if (!path) refuse('invalid_value', 'A sync needs a path');
    // The device is part of the search, so two devices of one user each keep their own path for a
    // folder.
    const former = state.syncsByUser
      .get(user.id)
      .find((sync) => sync.folder_id === folder_id && sync.device_id === device_id);
    // Only a binding needs the tool. A device may still report that its path is gone after the
    // tool was switched off.
    if (path_exists && !toolsOfUser(state, user.id).includes('sync'))
      refuse('no_permission', 'The file sync is switched off');

    // The same path only changes the flag, so the sync keeps its id and its changes. Another path
    // replaces the sync, but only if it exists: with '/new' bound, a late report that '/old' is
    // missing changes nothing.
    if (former?.path === path) {
      state.syncs.update(former, { path_exists });
    } else if (path_exists) {
      if (former) deleteSync(state, former.id);
      state.syncs.add({ user_id: user.id, device_id, folder_id, space: folder.space, path, path_exists });
    }
    tellSync(call, folder);
    return { folder: folderView(call, folder) };
  },
);

path('/folder/delete_sync', { folder_id: integer, sync_id: integer }, (call, { folder_id, sync_id }) => {
  const sync = requireOwnSync(call, sync_id);
  // Checked before the deletion, so a mismatched pair of ids leaves the sync in place.
  if (sync.folder_id !== folder_id) refuse('invalid_value', 'This sync belongs to another folder');
  deleteSync(call.state, sync_id);
  // Somebody who has lost access may still end their sync, but learns nothing more of the folder.
  if (!mayOpenSpace(call, sync.space)) return { folder: { id: folder_id } };
  const folder = requireFolder(call, folder_id);
  tellSync(call, folder);
  return { folder: folderView(call, folder) };
});

path(
  '/folder/get_recursive',
  { folder_id: integer, type: spaceType, type_id: integer },
  (call, { folder_id, type, type_id }) => {
    const folder = requireFolder(call, folder_id);
    if (folder.space !== requireSpace(call, type, type_id))
      refuse('invalid_value', 'The folder lies elsewhere');
    // The tree and the id are read without a pause in between, so no change can slip past both.
    // The id is the highest of all syncs, which is enough because ids are only compared.
    return { content: treeView(call, folder), last_sync_change_id: call.state.syncChanges.highestId };
  },
);

path(
  '/folder/list_sync_changes',
  { sync_id: integer, last_sync_change_id: integer },
  (call, { sync_id, last_sync_change_id }) => {
    // Owning the sync is not enough: access to the folder is checked again at each request.
    requireFolder(call, requireOwnSync(call, sync_id).folder_id);
    const changes = call.state.syncChangesBySync.get(sync_id);
    // Strictly greater, so with 7 as the last known id the list starts at 8 at the earliest.
    return { sync_changes: changes.filter(({ id }) => id > last_sync_change_id) };
  },
);

// Devices keep what they know of a local file to themselves, so there is never anything to delete here.
path(
  '/folder/delete_sync_localinfo',
  { sync_id: integer, file_id: integer, folder_id: integer },
  (call, { sync_id }) => {
    // The ownership check still applies, so a foreign sync id is refused here too.
    requireOwnSync(call, sync_id);
    return { success: true };
  },
);
