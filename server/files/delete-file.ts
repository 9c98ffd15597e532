import { tellMessagesChanged } from '../chats/events';
import { readersOf } from '../chats/access';
import { chatAt, type ChatPlace } from '../chats/tables';
import type { Call } from '../kernel/path';
import { itemKey } from '../shares/tables';
import { tellFile, tellFileLeft } from './events';
import type { FileRecord } from './tables';

type Teller = Pick<Call, 'state' | 'push'>;

/** In a message, in place of a file that was deleted in its chat, while others still have it. */
const GONE = 0;

/**
 * Deletes a file where it lies. Another chat that it was sent to keeps it: it then lies there, and belongs to whoever
 * sent it. In either case its public link goes on with the version that the file sync has put in its place, or ends.
 */
export function deleteFile(teller: Teller, file: Readonly<FileRecord>): void {
  const { state } = teller;
  const linkOf = (file_id: number) => state.shareLinksByItem.first(itemKey({ file_id, folder_id: null }));
  const link = linkOf(file.id);
  const isNext = ({ id, replaces }: Readonly<FileRecord>) => replaces === file.id && !linkOf(id);
  const next = link && state.filesByFolder.get(file.folder_id).find(isNext);
  if (next) state.shareLinks.update(link, { file_id: next.id });
  else if (link) state.shareLinks.delete(link.id);
  const kept = state.messages.find(({ chat, file_ids }) => chat !== file.space && file_ids.includes(file.id));
  if (kept) return leaveTo(teller, file, kept.chat, kept.sender_id);
  for (const { id } of state.fileKeysByFile.get(file.id)) state.fileKeys.delete(id);
  state.contents.delete(file.id);
  state.files.delete(file.id);
  tellFile(teller, file, 'delete');
}

function leaveTo(teller: Teller, file: Readonly<FileRecord>, chat: ChatPlace, owner_id: number): void {
  const { state } = teller;
  const former = { ...file };
  state.files.update(file, { space: chat, folder_id: 0, owner_id });
  tellFileLeft(teller, file, former);

  const formerChat = former.space.startsWith('personal/') ? null : chatAt(state, former.space as ChatPlace);
  if (!formerChat) return;
  state.fileKeys.delete(`${file.id}/${former.space}`);
  const emptied = state.messagesByChat
    .get(former.space as ChatPlace)
    .filter(({ file_ids }) => file_ids.includes(file.id));
  for (const message of emptied)
    state.messages.update(message, {
      file_ids: message.file_ids.map((id) => (id === file.id ? GONE : id)),
    });
  tellMessagesChanged(teller, readersOf(state, formerChat), emptied);
}
