import type { LocationJson, StoredMessageJson } from '../../client/base/protocol/messages';
import type {
  ChannelInviteJson,
  ChatTypeEnum,
  StoredChannelJson,
  StoredChatJson,
  WrappedKeyJson,
} from '../../client/base/protocol/chats';
import type { WrongGuesses } from '../kernel/guesses';
import type { Store } from '../kernel/store';
import type { LinkRecord } from '../links/tables';
import type { State } from '../kernel/state';

// A chat is a channel or a conversation. Their numbers are independent: channel 5 is not conversation 5.
// Everything that belongs to a chat therefore names it by its place, such as "channel/5".

export type ChatType = `${ChatTypeEnum}`;
export type ChatPlace = `${ChatType}/${number}`;

export interface ChannelRecord extends StoredChannelJson {
  kind: 'channel';
  company_id: number;
  /** bcrypt, only for channels of the type "password". */
  password: string | null;
}

export interface ConversationRecord extends StoredChatJson {
  kind: 'conversation';
}

export type ChatRecord = ChannelRecord | ConversationRecord;

/** A user's place in a chat, with everything that they alone set there. */
export interface ChatMemberRecord extends WrappedKeyJson {
  /** The chat's place and the user's id, such as "channel/5/12". */
  id: string;
  chat: ChatPlace;
  user_id: number;
  joined: number;
  /** When they became a member; null while they only ask to become one. */
  confirmation: number | null;
  manager: boolean;
  write: boolean;
  invited_by: number | null;
  favorite: boolean;
  archived: boolean;
  muted: number | null;
  is_marked_as_unread: boolean;
  disclaimer_accepted_at: number | null;
  /** When they asked the others for the chat key. */
  key_requested: number | null;
}

export interface InviteRecord extends Omit<ChannelInviteJson, 'channel' | 'sender' | 'reciepient'> {
  channel_id: number;
  sender_id: number;
  recipient_id: number;
}

export interface MessageRecord extends StoredMessageJson {
  chat: ChatPlace;
  sender_id: number;
  /** A repeated one is a retry. */
  verification: string;
  file_ids: number[];
  links: LinkRecord[];
  location: LocationRecord | null;
  reply_to: number | null;
  /** It is never encrypted, whatever its conversation is. */
  broadcast?: boolean;
  /** The webhook through which it came, under its name at that time. */
  webhook?: { id: number; name: string };
  /** What a line of the chat itself is about, such as a calendar event. */
  activity?: { type: string; id: number };
}

export type LocationRecord = Pick<
  LocationJson,
  'longitude' | 'latitude' | 'encrypted' | 'iv' | 'last_update' | 'live_until' | 'end'
>;

/** One message and one of its readers. Without `seen` it still waits to be read. */
export interface ReceiptRecord {
  /** The message's id and the user's id, such as "310/12". */
  id: string;
  message_id: number;
  member: string;
  user_id: number;
  seen: number | null;
}

/** A like or a bookmark of one user. */
export interface MarkRecord {
  id: string;
  message_id: number;
  user_id: number;
  time: number;
}

export interface BookmarkRecord extends MarkRecord {
  member: string;
}

export function chatTables(store: Store) {
  const chatMembers = store.table<ChatMemberRecord>('chat_members');
  const invites = store.table<InviteRecord>('invites');
  const messages = store.table<MessageRecord>('messages');
  const receipts = store.table<ReceiptRecord>('receipts');
  const likes = store.table<MarkRecord>('likes');
  const bookmarks = store.table<BookmarkRecord>('bookmarks');
  const channels = store.table<ChannelRecord>('channels');
  return {
    channels,
    /** By channel and user. */
    channelGuesses: store.table<WrongGuesses<string>>('channel_guesses'),
    channelsByCompany: channels.index((channel) => channel.company_id),
    conversations: store.table<ConversationRecord>('conversations'),
    chatMembers,
    /** Requests to join among them: see `membersOf`. */
    chatMembersByChat: chatMembers.index((member) => member.chat),
    chatMembersByUser: chatMembers.index((member) => member.user_id),
    invites,
    invitesByRecipient: invites.index((invite) => (invite.status === 'open' ? invite.recipient_id : null)),
    invitesByChannel: invites.index((invite) => (invite.status === 'open' ? invite.channel_id : null)),
    messages,
    messagesByChat: messages.index((message) => message.chat),
    messagesByHash: messages.index((message) => message.hash),
    messagesByVerification: messages.index((message) =>
      message.verification ? retryKey(message.chat, message.sender_id, message.verification) : null,
    ),
    receipts,
    unreadByMember: receipts.index((receipt) => (receipt.seen === null ? receipt.member : null)),
    receiptsByMessage: receipts.index((receipt) => receipt.message_id),
    likes,
    likesByMessage: likes.index((like) => like.message_id),
    bookmarks,
    bookmarksByMember: bookmarks.index((bookmark) => bookmark.member),
  };
}

/** Two messages with the same key are one message, sent again after its answer was lost. */
export const retryKey = (chat: ChatPlace, senderId: number, verification: string): string =>
  `${chat}/${senderId}/${verification}`;

export const placeOf = (type: ChatType, id: number): ChatPlace => `${type}/${id}`;

export const placeOfChat = (chat: Readonly<ChatRecord>): ChatPlace => placeOf(chat.kind, chat.id);

export const memberId = (chat: ChatPlace, userId: number): string => `${chat}/${userId}`;

export function chatAt(state: State, place: ChatPlace): Readonly<ChatRecord> | undefined {
  const [type, id] = place.split('/');
  return type === 'channel' ? state.channels.get(Number(id)) : state.conversations.get(Number(id));
}

/** The user's place in the chat, once they are a member. */
export function memberOf(
  state: State,
  place: ChatPlace,
  userId: number,
): Readonly<ChatMemberRecord> | undefined {
  const member = state.chatMembers.get(memberId(place, userId));
  return member?.confirmation == null ? undefined : member;
}

export const membersOf = (state: State, place: ChatPlace): Readonly<ChatMemberRecord>[] =>
  state.chatMembersByChat.get(place).filter(({ confirmation }) => confirmation !== null);

/** The organisation itself chooses who is in such a channel. */
export const isKeptByCompany = ({ type, group_id }: Readonly<ChannelRecord>): boolean =>
  type === 'company' || group_id !== null;

export const requestsOf = (state: State, place: ChatPlace): Readonly<ChatMemberRecord>[] =>
  state.chatMembersByChat.get(place).filter(({ confirmation }) => confirmation === null);

export const memberIdsOf = (state: State, place: ChatPlace): number[] =>
  membersOf(state, place).map(({ user_id }) => user_id);

export const managerIdsOf = (state: State, place: ChatPlace): number[] =>
  membersOf(state, place).flatMap(({ manager, user_id }) => (manager ? [user_id] : []));

/** Notes that something happened in the chat: the list of chats is sorted by it. */
export function touchChat(
  state: State,
  chat: Readonly<ChatRecord>,
  changes: { last_action?: number; last_activity?: number; encrypted?: boolean },
): void {
  if (chat.kind === 'channel') state.channels.update(chat, changes);
  else state.conversations.update(chat, changes);
}
