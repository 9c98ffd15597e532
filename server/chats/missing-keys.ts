import type { MissingKeyJson } from '../../client/base/protocol/keys';
import { readersOf } from './access';
import { hasChatKey } from './keys';
import {
  chatAt,
  memberOf,
  membersOf,
  placeOfChat,
  type ChatMemberRecord,
  type ChatPlace,
  type ChatRecord,
} from './tables';
import { publicKeysOf } from '../keys/tables';
import type { State } from '../kernel/state';

/** The user's places in chats of which they hold a copy of the key. */
const keyCopiesOf = (state: State, userId: number): Readonly<ChatMemberRecord>[] =>
  state.chatMembersByUser.get(userId).filter(({ key }) => key !== null);

/** What a user could hand out: chats whose key they have, with the members who lack it or asked for it again. */
export function missingKeysFor(state: State, userId: number, onlyUserId?: number) {
  const content: Record<'channels' | 'conversations', MissingKeyJson[]> = { channels: [], conversations: [] };
  const lacksKeyOf = (chat: ChatPlace) => {
    const member = memberOf(state, chat, onlyUserId!);
    return !!member && lacksKey(member);
  };
  for (const own of keyCopiesOf(state, userId)) {
    if (onlyUserId !== undefined && !lacksKeyOf(own.chat)) continue;
    const chat = chatAt(state, own.chat);
    const readers = chat && hasChatKey(chat) ? readersOf(state, chat) : [];
    if (!chat || !readers.includes(userId)) continue;
    for (const id of readers) {
      const isWanted = onlyUserId === undefined || id === onlyUserId;
      if (!isWanted || id === userId || !lacksKey(memberOf(state, own.chat, id)!)) continue;
      const { public_key } = publicKeysOf(state, id);
      if (!public_key) continue;
      content[`${chat.kind}s`].push({
        id: chat.id,
        unique_identifier: chat.unique_identifier,
        key: own.key,
        foreign_user_id: id,
        foreign_public_key: public_key,
      });
    }
  }
  return content;
}

/**
 * Whether the chat is closed for good, as nobody has a copy of its key. One that its holder has asked for again may
 * still open: often only the signature is in doubt.
 */
export const isKeyLost = (state: State, chat: Readonly<ChatRecord>): boolean =>
  hasChatKey(chat) && membersOf(state, placeOfChat(chat)).every(({ key }) => key === null);

export const lacksKey = ({ key, key_requested }: Readonly<ChatMemberRecord>): boolean =>
  key === null || key_requested !== null;
