import type { Call } from '../kernel/path';
import { findOwnChat, mayRead } from '../chats/access';
import type { ChatPlace } from '../chats/tables';
import { partsOf, type Space } from './tables';

type Caller = Pick<Call, 'state' | 'user'>;

/** Whether a storage space is open to the user: their own, or that of a chat they may read. */
export function mayOpenSpace({ state, user }: Caller, space: Space): boolean {
  const { type, id } = partsOf(space);
  return type === 'personal' ? id === user.id : mayRead(state, space as ChatPlace, user.id);
}

/** Everybody may look into a public channel, but only its members change its storage. */
export function mayChangeSpace(call: Caller, space: Space): boolean {
  const { type, id } = partsOf(space);
  return type === 'personal' ? id === call.user.id : findOwnChat(call, space as ChatPlace) !== undefined;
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
