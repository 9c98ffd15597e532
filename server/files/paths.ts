/*
 * Answers requests about folders: listing, details, breadcrumbs, creating, renaming, moving and
 * deleting them, and a list of the files a user owns. Folders form a tree through `parent_id`, in
 * which 0 is the top of a space and has no record of its own. The handlers that change the tree
 * keep it free of loops and of two equal names under one parent. They check everything first, then
 * update the state, then call `tellFolder`.
 */
import type { BreadcrumbJson } from '../../client/base/protocol/files';
import {
  decimal,
  integer,
  jsonTexts,
  nullable,
  oneOf,
  optional,
  shortText,
  text,
  texts,
} from '../kernel/fields';
import { matchesSearch, page, sortByKeys } from '../kernel/listing';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { sortKeys } from '../chats/conversations.paths';
import { deleteExpired } from '../chats/messages';
import { chatAt, type ChatPlace } from '../chats/tables';
import { unixNow } from '../kernel/clock';
import {
  mayChangeSpace,
  mayDeleteFile,
  requireChangeable,
  requireFolder,
  requireSpace,
  requireWritableFolder,
} from './access';
import { tellFolder } from './events';
import { deleteFile } from './delete-file';
import { spaceType } from './files.paths';
import { insideFolder } from './folders';
import { deleteSync } from './syncs';
import { partsOf, type FileRecord, type Space } from './tables';
import { fileView, folderView } from './views';

/**
 * Ignores case and accents, and compares digits as numbers, so "Plan 2" comes before "plan 10".
 */
const collator = new Intl.Collator('en', { sensitivity: 'base', numeric: true });

const byName = <T extends { name: string }>(a: T, b: T) => collator.compare(a.name, b.name);

/**
 * Accepts one key or a list of them; without any, the highest id comes first.
 */
const sortFiles = (files: Readonly<FileRecord>[], sorting: string | string[] | null | undefined) =>
  sortByKeys(files, [sorting ?? 'id_desc'].flat(), {
    id: (a, b) => a.id - b.id,
    name: byName,
    type: (a, b) => collator.compare(a.ext, b.ext),
    size: (a, b) => a.size_byte - b.size_byte,
    created: (a, b) => a.uploaded - b.uploaded,
  });

path(
  '/folder/get',
  {
    folder_id: integer,
    type: spaceType,
    type_id: integer,
    folder_only: oneOf('yes', 'no', 'true', 'false'),
    offset: optional(integer),
    limit: optional(integer),
    search: optional(text),
    sorting: optional(nullable(sortKeys)),
    fields: optional(texts),
    timestamp: optional(decimal),
    before_timestamp: optional(decimal),
  },
  (call, form) => {
    const { folder_id, search, timestamp = 0, before_timestamp = Infinity, sorting } = form;
    const space = requireSpace(call, form.type, form.type_id);
    const chat = form.type === 'personal' ? undefined : chatAt(call.state, space as ChatPlace);
    // Has to run before the files are read below, so that the listing shows the storage as it is
    // afterwards.
    if (chat) deleteExpired(call, chat);
    if (folder_id && requireFolder(call, folder_id).space !== space) {
      refuse('invalid_value', 'The folder lies elsewhere');
    }
    // A search also finds what lies further below.
    const within = search?.trim() ? insideFolder(call.state, space, folder_id) : new Set([folder_id]);
    const folders = call.state.foldersBySpace
      .get(space)
      .filter((folder) => within.has(folder.parent_id) && matchesSearch(folder.name, search))
      .sort(byName);
    // Without a search, `within` holds just the folder asked for, so only its direct files match.
    // The time window includes its start but not its end, so adjoining windows do not return a
    // file twice.
    const files = call.state.filesBySpace
      .get(space)
      .filter(
        (file) =>
          within.has(file.folder_id) &&
          matchesSearch(file.name, search) &&
          file.uploaded >= timestamp &&
          file.uploaded < before_timestamp,
      );
    // Offset and limit apply to the files alone; the matching folders are sent in full. Permission
    // is "rwd" in the user's own storage, and in a chat "rw" or "r", depending on whether they may
    // change it.
    return {
      content: {
        folder: folders.map((folder) => folderView(call, folder)),
        files: ['yes', 'true'].includes(form.folder_only)
          ? []
          : page(sortFiles(files, sorting), form.offset, form.limit).map((file) => fileView(call, file)),
        permission: form.type === 'personal' ? 'rwd' : mayChangeSpace(call, space) ? 'rw' : 'r',
      },
    };
  },
);

path('/folder/info', { folder_id: integer, type_id: optional(integer) }, (call, { folder_id }) => ({
  content: folderView(call, requireFolder(call, folder_id)),
}));

path(
  '/folder/getBreadcrumbs',
  { folder_id: integer, type_id: integer, type: spaceType },
  (call, { folder_id }) => {
    const breadcrumbs: BreadcrumbJson[] = [];
    // Climbs from the folder to the top and puts each parent in front: folder 7 inside folder 3
    // gives 3, then 7. It ends only because a chain of parents reaches 0, which the loop check in
    // `/folder/move` preserves.
    for (let id = folder_id; id !== 0;) {
      const { name, parent_id } = requireFolder(call, id);
      breadcrumbs.unshift({ id, name, parent_id });
      id = parent_id;
    }
    return { breadcrumbs };
  },
);

path(
  '/folder/create',
  { folder_name: shortText, parent_id: integer, type_id: integer, type: spaceType },
  (call, { folder_name, parent_id, type_id, type }) => {
    const space = requireSpace(call, type, type_id);
    requireWritableFolder(call, space, parent_id);
    const name = requireFreeName(call, space, parent_id, folder_name);
    const folder = call.state.folders.add({
      name,
      space,
      parent_id,
      creator: call.user.id,
      created: unixNow(),
    });
    tellFolder(call, folder, 'create');
    return { folder: folderView(call, folder) };
  },
);

/**
 * Returns the trimmed name, which is the one to store. The comparison is exact, so "Plans" and
 * "plans" may lie side by side although they sort as equal.
 */
function requireFreeName({ state }: Call, space: Space, parentId: number, wanted: string): string {
  const name = wanted.trim();
  if (!name || /[/\\]/.test(name)) refuse('invalid_value', 'This is no name for a folder');
  const isTaken = state.foldersBySpace
    .get(space)
    .some((folder) => folder.parent_id === parentId && folder.name === name);
  return isTaken ? refuse('operation_failed', 'There is a folder of this name already') : name;
}

path('/folder/rename', { folder_id: integer, name: shortText }, (call, { folder_id, name }) => {
  const folder = requireFolder(call, folder_id);
  requireChangeable(call, folder.space);
  // An unchanged name must skip the check, since the folder would find its own name taken. Spaces
  // around it do not count as a change.
  if (folder.name !== name.trim()) {
    call.state.folders.update(folder, { name: requireFreeName(call, folder.space, folder.parent_id, name) });
    tellFolder(call, folder, 'rename');
  }
  return { success: true };
});

path('/folder/move', { folder_id: integer, parent_id: integer }, (call, { folder_id, parent_id }) => {
  const folder = requireFolder(call, folder_id);
  requireWritableFolder(call, folder.space, parent_id);
  // The set includes the folder itself, so it can go neither into itself nor into anything below
  // it. Such a loop would be cut off from the top, and the walk for breadcrumbs would not end.
  if (insideFolder(call.state, folder.space, folder_id).has(parent_id)) {
    refuse('invalid_value', 'A folder cannot lie in itself');
  }
  if (folder.parent_id !== parent_id) {
    // Called for its refusal alone. It must precede the update, after which the folder would
    // itself hold the name under the new parent.
    requireFreeName(call, folder.space, parent_id, folder.name);
    const formerParentId = folder.parent_id;
    call.state.folders.update(folder, { parent_id });
    tellFolder(call, folder, 'move', formerParentId);
  }
  return { success: true };
});

path('/folder/delete', { folder_id: integer }, (call, { folder_id }) => {
  const { state } = call;
  const folder = requireFolder(call, folder_id);
  requireChangeable(call, folder.space);
  if (folder.creator !== call.user.id) refuse('no_permission', 'This folder belongs to somebody else');
  // Collected before anything is deleted, because the folders below are found through the parent
  // links of records that are about to go.
  const inside = insideFolder(state, folder.space, folder_id);
  const files = state.filesBySpace.get(folder.space).filter((file) => inside.has(file.folder_id));
  // One file that the user may not delete refuses the whole request, before any other is touched.
  if (!files.every((file) => mayDeleteFile(call, file)))
    refuse('no_permission', 'Others have files in this folder');
  // A file that was also sent to another chat is not lost here: `deleteFile` moves it there, to
  // the top.
  for (const file of files) deleteFile(call, file);
  for (const id of inside) state.folders.delete(id);
  for (const sync of state.syncsBySpace.get(folder.space))
    if (inside.has(sync.folder_id)) deleteSync(state, sync.id);
  // Sent once, for the folder asked for; those below it get no event of their own. The record is
  // still at hand after its deletion from the state.
  tellFolder(call, folder, 'delete');
  return { success: true };
});

path(
  '/folder/list_uploaded_files',
  {
    type: oneOf('personal', 'chats'),
    search: text,
    offset: integer,
    limit: integer,
    sorting: jsonTexts,
    timestamp: optional(decimal),
    before_timestamp: optional(decimal),
  },
  (call, { type, search, offset, limit, sorting, timestamp = 0, before_timestamp = Infinity }) => {
    // Looks through the files of all spaces by owner. Comparing the two tests with each other
    // makes "personal" match the user's own storage and "chats" everything else.
    const files = call.state.files.filter(
      (file) =>
        file.owner_id === call.user.id &&
        (partsOf(file.space).type === 'personal') === (type === 'personal') &&
        matchesSearch(file.name, search) &&
        file.uploaded >= timestamp &&
        file.uploaded < before_timestamp,
    );
    // Sends ids only; `/file/infos` gives the details for a list of them.
    return { files: page(sortFiles(files, sorting), offset, limit).map(({ id }) => ({ id })) };
  },
);
