import type { Call } from '../kernel/path';
import type { State } from '../kernel/state';
import { readersOf } from '../chats/access';
import { tellChange } from '../chats/events';
import { chatAt, type ChatPlace } from '../chats/tables';
import { partsOf, type FileRecord, type FolderRecord, type Space } from './tables';
import { fileView, folderView } from './views';

type Teller = Pick<Call, 'state' | 'push'>;
/** Clients know no event for a new name, so renaming counts as moving. */
type Change = 'created' | 'moved' | 'deleted';

/** Notifies the owner, the people of the file's storage, and those of every chat that it was sent to. */
export function tellFile(teller: Teller, file: Readonly<FileRecord>, change: Change): void {
  const { state } = teller;
  const spaces = [file.space, ...(change === 'created' ? [] : chatsHolding(state, file).keys())];
  const people = [file.owner_id, ...spaces.flatMap((space) => peopleOf(state, space))];
  tellChange(teller, people, change, 'file', (viewer) => fileView(viewer, file));
}

export function tellFolder(teller: Teller, folder: Readonly<FolderRecord>, change: Change): void {
  const people = peopleOf(teller.state, folder.space);
  tellChange(teller, people, change, 'folder', (viewer) => folderView(viewer, folder));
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
