import { refuse } from '../kernel/refusal';
import { findOwnChat, mayDeleteOthers, mayRead } from '../chats/access';
import type { ChatPlace } from '../chats/tables';
import { mayWrite } from '../chats/views';
import type { Caller } from '../company/access';
import { partsOf, spaceOf, type FileRecord, type FolderRecord, type Space, type SpaceType } from './tables';

/** Whether a storage space is open to the user: their own, or that of a chat they may read. */
export function mayOpenSpace({ state, user }: Caller, space: Space): boolean {
  const { type, id } = partsOf(space);
  return type === 'personal' ? id === user.id : mayRead(state, space as ChatPlace, user.id);
}

/** Everybody may look into a public channel, but only members who may write change its storage. */
export function mayChangeSpace(call: Caller, space: Space): boolean {
  const { type, id } = partsOf(space);
  if (type === 'personal') return id === call.user.id;
  const own = findOwnChat(call, space as ChatPlace);
  return own !== undefined && (own.chat.kind !== 'channel' || mayWrite(own.chat, own.member));
}

/**
 * A file can be read where it lies, and in every chat into which somebody has sent it. Its owner always
 * reaches it: it takes up their storage, even when the chat is gone.
 */
export function mayReadFile(call: Caller, fileId: number): boolean {
  const file = call.state.files.get(fileId);
  if (!file) return false;
  return (
    file.owner_id === call.user.id ||
    mayOpenSpace(call, file.space) ||
    call.state.messages.find(
      ({ chat, file_ids }) => file_ids.includes(fileId) && mayRead(call.state, chat, call.user.id),
    ) !== undefined
  );
}

export function mayDeleteFile(call: Caller, { owner_id, space }: Readonly<FileRecord>): boolean {
  if (owner_id === call.user.id) return true;
  const own = partsOf(space).type === 'channel' ? findOwnChat(call, space as ChatPlace) : undefined;
  return !!own && mayDeleteOthers(call, own);
}

export function requireSpace(call: Caller, type: SpaceType, id: number): Space {
  const space = spaceOf(type, id);
  return mayOpenSpace(call, space) ? space : refuse('no_permission', 'This storage is not open to you');
}

export function requireChangeable(call: Caller, space: Space): void {
  if (!mayChangeSpace(call, space)) refuse('no_permission', 'You may not change this storage');
}

export function requireFolder(call: Caller, id: number): Readonly<FolderRecord> {
  const folder = call.state.folders.get(id);
  return folder && mayOpenSpace(call, folder.space)
    ? folder
    : refuse('no_permission', 'There is no such folder');
}

/** A place into which the user may put something; folder 0 is the top of the space. */
export function requireWritableFolder(call: Caller, space: Space, folderId: number): void {
  requireChangeable(call, space);
  if (folderId && requireFolder(call, folderId).space !== space)
    refuse('invalid_value', 'The folder lies in another storage');
}

export const requireFile = (call: Caller, id: number): Readonly<FileRecord> =>
  mayReadFile(call, id) ? call.state.files.get(id)! : refuse('no_permission', 'There is no such file');

export function requireOwnFile(call: Caller, id: number): Readonly<FileRecord> {
  const file = requireFile(call, id);
  return file.owner_id === call.user.id
    ? file
    : refuse('no_permission', 'This file belongs to somebody else');
}

export function requireDeletableFile(call: Caller, id: number): Readonly<FileRecord> {
  const file = requireFile(call, id);
  return mayDeleteFile(call, file) ? file : refuse('no_permission', 'You may not delete this file');
}
