import type { ObjectChange } from '../../client/base/protocol/push-events';
import type { Call } from '../kernel/path';
import type { State } from '../kernel/state';
import { readersOf } from '../chats/access';
import { tellChange } from '../chats/events';
import { chatAt, type ChatPlace } from '../chats/tables';
import { noteSyncChange } from './syncs';
import { partsOf, type FileRecord, type FolderRecord, type Space, type SyncChangeRecord } from './tables';
import { fileView, folderView } from './views';

type Teller = Pick<Call, 'state' | 'push'>;
type Action = SyncChangeRecord['action'];

/** Clients know no event for a new name, so renaming counts as moving. */
const EVENTS: Record<Action, ObjectChange['event']> = {
  create: 'created',
  rename: 'moved',
  move: 'moved',
  delete: 'deleted',
};

/** Notifies the owner, the people of the file's storage, and those of every chat that it was sent to. */
export function tellFile(
  teller: Teller,
  file: Readonly<FileRecord>,
  action: Action,
  formerFolderId?: number,
): void {
  const { state } = teller;
  const change = {
    action,
    file_id: file.id,
    folder_id: 0,
    parent_folder_id: file.folder_id,
    name: file.name,
  };
  noteSyncChange(state, file.space, change, formerFolderId);
  const spaces = [file.space, ...(action === 'create' ? [] : chatsHolding(state, file).keys())];
  const people = [file.owner_id, ...spaces.flatMap((space) => peopleOf(state, space))];
  tellChange(teller, people, EVENTS[action], 'file', (viewer) => fileView(viewer, file));
}

/** For the storage from which a file was deleted that other chats keep: to theirs, it came. */
export function tellFileLeft(
  teller: Teller,
  file: Readonly<FileRecord>,
  { space, folder_id, owner_id }: Readonly<FileRecord>,
): void {
  const change = { action: 'delete', file_id: file.id, folder_id: 0, name: file.name } as const;
  noteSyncChange(teller.state, space, { ...change, parent_folder_id: folder_id });
  const people = [
    owner_id,
    file.owner_id,
    ...[space, file.space].flatMap((one) => peopleOf(teller.state, one)),
  ];
  tellChange(teller, people, EVENTS.move, 'file', (viewer) => fileView(viewer, file));
}

export function tellFolder(
  teller: Teller,
  folder: Readonly<FolderRecord>,
  action: Action,
  formerParentId?: number,
): void {
  const change = {
    action,
    file_id: 0,
    folder_id: folder.id,
    parent_folder_id: folder.parent_id,
    name: folder.name,
  };
  noteSyncChange(teller.state, folder.space, change, formerParentId);
  const people = peopleOf(teller.state, folder.space);
  tellChange(teller, people, EVENTS[action], 'folder', (viewer) => folderView(viewer, folder));
}

/** Only the user's own screens show that a folder is synced, or that its local folder is missing. */
export function tellSync(call: Call, folder: Readonly<FolderRecord>): void {
  tellChange(call, [call.user.id], EVENTS.rename, 'folder', (viewer) => folderView(viewer, folder));
}

/** The chats that a file was sent to, each with the time of the latest such message. */
export const chatsHolding = (state: State, file: Readonly<FileRecord>): Map<ChatPlace, number> =>
  new Map(
    state.messages.filter(({ file_ids }) => file_ids.includes(file.id)).map(({ chat, time }) => [chat, time]),
  );

function peopleOf(state: State, space: Space): number[] {
  const { type, id } = partsOf(space);
  if (type === 'personal') return [id];
  const chat = chatAt(state, space as ChatPlace);
  return chat ? readersOf(state, chat) : [];
}
