import type { Space } from './tables';
import type { State } from '../kernel/state';

/** A folder and everything below it, by id; 0 is the top of the space. */
export function insideFolder(state: State, space: Space, folderId: number): Set<number> {
  const inside = new Set([folderId]);
  // A set may grow while it is walked: each new folder brings its own.
  for (const id of inside)
    for (const folder of state.foldersByParent.get(id)) if (folder.space === space) inside.add(folder.id);
  return inside;
}

/** Kilobytes that a user's own storage and the files they put into chats take up. */
export function usageOf(state: State, userId: number): { personal: number; used: number } {
  let personal = 0;
  let used = 0;
  for (const { owner_id, space, size_byte } of state.files.all()) {
    if (owner_id !== userId) continue;
    used += size_byte;
    if (space.startsWith('personal/')) personal += size_byte;
  }
  return { personal: Math.ceil(personal / 1024), used: Math.ceil(used / 1024) };
}
