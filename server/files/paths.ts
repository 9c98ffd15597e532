import {
  decimal,
  integer,
  jsonIntegers,
  jsonTexts,
  nullable,
  oneOf,
  optional,
  shortText,
  text,
  texts,
} from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { tellChange } from '../chats/events';
import { readersOf } from '../chats/access';
import { mayChangeSpace, mayOpenSpace, mayReadFile } from './access';
import { insideFolder, usageOf } from './folders';
import { fileView, folderView } from './views';
import { matchesSearch, page, sortByKeys } from '../kernel/listing';
import { chatAt, type ChatPlace } from '../chats/tables';
import { partsOf, spaceOf, type FileRecord, type FolderRecord, type Space } from './tables';
import { unixNow } from '../people/tables';
import { sortKeys } from '../chats/conversations.paths';

const spaceType = oneOf('personal', 'channel', 'conversation');
const collator = new Intl.Collator('en', { sensitivity: 'base', numeric: true });

function requireSpace(call: Call, type: 'personal' | 'channel' | 'conversation', id: number): Space {
  const space = spaceOf(type, id);
  return mayOpenSpace(call, space) ? space : refuse('no_permission', 'This storage is not open to you');
}

function requireFolder(call: Call, id: number): Readonly<FolderRecord> {
  const folder = call.state.folders.get(id);
  return folder && mayOpenSpace(call, folder.space)
    ? folder
    : refuse('no_permission', 'There is no such folder');
}

function requireChangeable(call: Call, space: Space): void {
  if (!mayChangeSpace(call, space)) refuse('no_permission', 'Only members may change this storage');
}

const byName = <T extends { name: string }>(a: T, b: T) => collator.compare(a.name, b.name);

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
    folder_only: oneOf('yes', 'no'),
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
    if (folder_id && requireFolder(call, folder_id).space !== space) {
      refuse('invalid_value', 'The folder lies elsewhere');
    }
    const folders = call.state.foldersBySpace
      .get(space)
      .filter((folder) => folder.parent_id === folder_id && matchesSearch(folder.name, search))
      .sort(byName);
    const files = call.state.filesBySpace
      .get(space)
      .filter(
        (file) =>
          file.folder_id === folder_id &&
          matchesSearch(file.name, search) &&
          file.uploaded >= timestamp &&
          file.uploaded < before_timestamp,
      );
    return {
      content: {
        folder: folders.map((folder) => folderView(call, folder)),
        files:
          form.folder_only === 'yes'
            ? []
            : page(sortFiles(files, sorting), form.offset, form.limit).map((file) => fileView(call, file)),
        permission: form.type === 'personal' ? 'rwd' : mayChangeSpace(call, space) ? 'rw' : 'r',
      },
    };
  },
);

path('/folder/info', { folder_id: integer, type_id: integer }, (call, { folder_id }) => ({
  content: folderView(call, requireFolder(call, folder_id)),
}));

path(
  '/folder/getBreadcrumbs',
  { folder_id: integer, type_id: integer, type: spaceType },
  (call, { folder_id }) => {
    const breadcrumbs: { id: number; name: string; parent_id: number }[] = [];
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
    requireChangeable(call, space);
    if (parent_id && requireFolder(call, parent_id).space !== space) {
      refuse('invalid_value', 'The folder above lies elsewhere');
    }
    const name = requireFreeName(call, space, parent_id, folder_name);
    const folder = call.state.folders.add({
      name,
      space,
      parent_id,
      creator: call.user.id,
      created: unixNow(),
    });
    tellFolder(call, folder, 'created');
    return { folder: folderView(call, folder) };
  },
);

function requireFreeName({ state }: Call, space: Space, parentId: number, wanted: string): string {
  const name = wanted.trim();
  if (!name || /[/\\]/.test(name)) refuse('invalid_value', 'This is no name for a folder');
  const isTaken = state.foldersBySpace
    .get(space)
    .some((folder) => folder.parent_id === parentId && folder.name === name);
  return isTaken ? refuse('invalid_value', 'There is a folder of this name already') : name;
}

function tellFolder(call: Call, folder: Readonly<FolderRecord>, event: string): void {
  tellChange(call, peopleOf(call, folder.space), event, 'folder', (viewer) => folderView(viewer, folder));
}

function peopleOf({ state }: Call, space: Space): number[] {
  const { type, id } = partsOf(space);
  if (type === 'personal') return [id];
  const chat = chatAt(state, space as ChatPlace);
  return chat ? readersOf(state, chat) : [];
}

path('/folder/rename', { folder_id: integer, name: shortText }, (call, { folder_id, name }) => {
  const folder = requireFolder(call, folder_id);
  requireChangeable(call, folder.space);
  if (folder.name !== name.trim()) {
    call.state.folders.update(folder, { name: requireFreeName(call, folder.space, folder.parent_id, name) });
    tellFolder(call, folder, 'moved');
  }
  return { success: true };
});

path('/folder/move', { folder_id: integer, parent_id: integer }, (call, { folder_id, parent_id }) => {
  const folder = requireFolder(call, folder_id);
  requireChangeable(call, folder.space);
  if (parent_id && requireFolder(call, parent_id).space !== folder.space) {
    refuse('invalid_value', 'A folder stays in its storage');
  }
  if (insideFolder(call.state, folder.space, folder_id).has(parent_id)) {
    refuse('invalid_value', 'A folder cannot lie in itself');
  }
  if (folder.parent_id !== parent_id) {
    requireFreeName(call, folder.space, parent_id, folder.name);
    call.state.folders.update(folder, { parent_id });
    tellFolder(call, folder, 'moved');
  }
  return { success: true };
});

path('/folder/delete', { folder_id: integer }, (call, { folder_id }) => {
  const { state } = call;
  const folder = requireFolder(call, folder_id);
  requireChangeable(call, folder.space);
  const inside = insideFolder(state, folder.space, folder_id);
  const files = state.filesBySpace.get(folder.space).filter((file) => inside.has(file.folder_id));
  if (files.some((file) => !mayDelete(call, file)))
    refuse('no_permission', 'Others have files in this folder');
  for (const file of files) deleteFile(call, file);
  for (const id of inside) state.folders.delete(id);
  tellFolder(call, folder, 'deleted');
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
    const files = call.state.files.filter(
      (file) =>
        file.owner_id === call.user.id &&
        (partsOf(file.space).type === 'personal') === (type === 'personal') &&
        matchesSearch(file.name, search) &&
        file.uploaded >= timestamp &&
        file.uploaded < before_timestamp,
    );
    return { files: page(sortFiles(files, sorting), offset, limit).map(({ id }) => ({ id })) };
  },
);

path('/file/info', { file_id: integer }, (call, { file_id }) => ({
  file: fileView(call, requireFile(call, file_id)),
}));

path('/file/infos', { file_ids: jsonIntegers, fields: optional(text) }, (call, { file_ids }) => ({
  files: file_ids
    .filter((id) => mayReadFile(call, id))
    .map((id) => fileView(call, call.state.files.get(id)!)),
}));

function requireFile(call: Call, id: number): Readonly<FileRecord> {
  return mayReadFile(call, id) ? call.state.files.get(id)! : refuse('no_permission', 'There is no such file');
}

path('/file/delete', { file_ids: jsonIntegers }, (call, { file_ids }) => {
  const files = file_ids.map((id) => requireFile(call, id));
  if (!files.every((file) => mayDelete(call, file)))
    refuse('no_permission', 'This file belongs to somebody else');
  for (const file of files) deleteFile(call, file);
  return { success: true };
});

const mayDelete = ({ user }: Call, file: Readonly<FileRecord>): boolean => file.owner_id === user.id;

function deleteFile(call: Call, file: Readonly<FileRecord>): void {
  const { state } = call;
  const people = peopleOf(call, file.space);
  for (const { id } of state.fileKeysByFile.get(file.id)) state.fileKeys.delete(id);
  state.contents.delete(file.id);
  state.files.delete(file.id);
  tellChange(call, people, 'deleted', 'file', (viewer) => fileView(viewer, file));
}

path('/file/quota', { type: spaceType, type_id: integer }, (call, { type, type_id }) => {
  requireSpace(call, type, type_id);
  const { quota } = call.user;
  const { personal, used } = usageOf(call.state, call.user.id);
  return {
    quota: {
      absolute: amount(quota),
      used: { ...amount(used), percent: percentOf(used, quota) },
      personal_used: { ...amount(personal), percent: percentOf(personal, quota) },
      free: amount(Math.max(0, quota - used)),
    },
  };
});

const UNITS = ['KB', 'MB', 'GB', 'TB'];

function amount(kb: number) {
  const step = Math.min(UNITS.length - 1, kb < 1 ? 0 : Math.floor(Math.log(kb) / Math.log(1024)));
  return { kb, unit: UNITS[step], value: Math.round((kb / 1024 ** step) * 100) / 100 };
}

const percentOf = (part: number, whole: number): number => (whole ? Math.round((part / whole) * 100) : 0);
