/*
 * Answers requests about files by id: their details, keys and shares, renaming, moving, copying
 * and deleting them, and the user's quota. A handler first takes the file or storage through the
 * checks in `access`, then changes the state, and last tells the clients concerned. That order
 * matters: a refusal must come before the first change, and `tellFile` reads the name and folder
 * from the record as it then stands.
 */
import type { StorageAmountJson, StorageQuotaJson } from '../../client/base/protocol/files';
import { integer, jsonIntegers, oneOf, optional, shortText, text } from '../kernel/fields';
import { path } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { mayRead } from '../chats/access';
import { chatAt } from '../chats/tables';
import { chatView } from '../chats/views';
import { unixNow } from '../kernel/clock';
import { quotaOf } from '../company/tables';
import {
  mayReadFile,
  requireChangeable,
  requireDeletableFile,
  requireFile,
  requireOwnFile,
  requireSpace,
  requireWritableFolder,
} from './access';
import { deleteFile } from './delete-file';
import { chatsHolding, tellFile } from './events';
import { usageOf } from './folders';
import { fileView } from './views';

export const spaceType = oneOf('personal', 'channel', 'conversation');

/**
 * Takes what follows the last dot, in lower case: "Plan.TAR.GZ" gives "gz". Without a dot, or with
 * nothing after it, the extension is empty.
 */
export const extensionOf = (name: string): string => /\.([^.]+)$/.exec(name)?.[1].toLowerCase() ?? '';

export function requireFileName(name: string): void {
  if (!name.trim() || /[/\\\p{Cc}]/u.test(name)) refuse('invalid_value', 'This is no name for a file');
}

path('/file/info', { file_id: integer }, (call, { file_id }) => ({
  file: fileView(call, requireFile(call, file_id)),
}));

// Ids that are unknown or not readable are left out instead of failing the whole request.
// `mayReadFile` is false for a missing file, so the lookup after the filter finds a record.
path('/file/infos', { file_ids: jsonIntegers, fields: optional(text) }, (call, { file_ids }) => ({
  files: file_ids
    .filter((id) => mayReadFile(call, id))
    .map((id) => fileView(call, call.state.files.get(id)!)),
}));

path('/file/keys', { file_id: integer }, (call, { file_id }) => ({
  keys: fileView(call, requireFile(call, file_id)).keys,
}));

path('/file/shares', { file_id: integer }, (call, { file_id }) => {
  const { state, user } = call;
  // A file may have been sent to chats that this user cannot read; those are dropped, so the
  // answer does not reveal them.
  const chats = [...chatsHolding(state, requireFile(call, file_id))]
    .filter(([place]) => mayRead(state, place, user.id))
    .map(([place, time]) => ({ chat: chatAt(state, place)!, shared_at: Math.floor(time) }));
  const ofKind = (kind: string) =>
    chats
      .filter(({ chat }) => chat.kind === kind)
      .map(({ chat, shared_at }) => ({ ...chatView(call, chat), shared_at }));
  return { shares: { channels: ofKind('channel'), conversations: ofKind('conversation') } };
});

path('/file/rename', { file_id: integer, name: shortText }, (call, { file_id, name }) => {
  const file = requireOwnFile(call, file_id);
  // Owning the file is not enough: an owner who may no longer change the chat's storage cannot
  // rename it there.
  requireChangeable(call, file.space);
  requireFileName(name);
  call.state.files.update(file, { name, ext: extensionOf(name) });
  tellFile(call, file, 'rename');
  return { success: true };
});

path('/file/move', { file_id: integer, parent_id: integer }, (call, { file_id, parent_id }) => {
  const file = requireOwnFile(call, file_id);
  // The file's own space is passed on, so a folder in another storage is refused and a move stays
  // within one space. Parent 0 means the top.
  requireWritableFolder(call, file.space, parent_id);
  const formerFolderId = file.folder_id;
  call.state.files.update(file, { folder_id: parent_id });
  tellFile(call, file, 'move', formerFolderId);
  return { success: true };
});

path(
  '/file/copy',
  { file_id: integer, folder_id: integer, type: spaceType, type_id: integer },
  (call, { file_id, folder_id, type, type_id }) => {
    const { state, user } = call;
    const { id, ...original } = requireFile(call, file_id);
    const space = requireSpace(call, type, type_id);
    requireWritableFolder(call, space, folder_id);
    if (original.encrypted) refuse('invalid_value', 'Nobody could open a copy of an encrypted file');
    // The copy will belong to the caller, so it counts against their quota, whoever owns the
    // original. All amounts are in kilobytes: with 900 used of 1000, a file of 102400 bytes adds
    // 100 and just fits.
    if (usageOf(state, user.id).used + original.size_byte / 1024 > quotaOf(state, user.id))
      refuse('quota_exceeded', 'There is not enough free space');
    const copy = state.files.add({
      ...original,
      space,
      folder_id,
      owner_id: user.id,
      uploaded: unixNow(),
      last_download: null,
      times_downloaded: 0,
    });
    // The content is stored under the file's id, so the record has to be added first to obtain
    // one. The copy is a hard link to the same bytes, which works because content does not change
    // once stored.
    state.contents.copy(id, copy.id);
    tellFile(call, copy, 'create');
    return { file: fileView(call, copy) };
  },
);

path(
  '/file/delete',
  { file_id: optional(integer), file_ids: optional(jsonIntegers) },
  (call, { file_id, file_ids }) => {
    // If both fields are sent, the list wins.
    const ids = file_ids ?? [file_id ?? refuse('missing_values', '"file_id" is missing')];
    // Every id is checked before the first deletion, so one refusal leaves all the files in place.
    const files = ids.map((id) => requireDeletableFile(call, id));
    for (const file of files) deleteFile(call, file);
    return { success: true };
  },
);

path(
  '/file/quota',
  { type: optional(spaceType), type_id: optional(integer) },
  (call, { type = 'personal', type_id = call.user.id }) => {
    // The type and id decide only whether the request is allowed; the figures below are the
    // caller's own across all storages.
    requireSpace(call, type, type_id);
    const quota = quotaOf(call.state, call.user.id);
    const { personal, used } = usageOf(call.state, call.user.id);
    return {
      quota: {
        absolute: amount(quota),
        used: { ...amount(used), percent: percentOf(used, quota) },
        personal_used: { ...amount(personal), percent: percentOf(personal, quota) },
        free: amount(Math.max(0, quota - used)),
      } satisfies StorageQuotaJson,
    };
  },
);

const UNITS = ['KB', 'MB', 'GB', 'TB'];

function amount(kb: number): StorageAmountJson {
  // Each step is a factor of 1024: 1536 KB gives step 1 and so 1.5 MB. Below 1 KB the logarithm
  // would be negative, or infinite for 0, so the step is 0; beyond the last unit it stays at TB.
  const step = Math.min(UNITS.length - 1, kb < 1 ? 0 : Math.floor(Math.log(kb) / Math.log(1024)));
  return { kb, unit: UNITS[step], value: Math.round((kb / 1024 ** step) * 100) / 100 };
}

/**
 * A quota of 0 gives 0 instead of a division by zero. The result may exceed 100 when more is used
 * than the quota allows.
 */
const percentOf = (part: number, whole: number): number => (whole ? Math.round((part / whole) * 100) : 0);
