import type { MessageJson } from '../../client/base/protocol/messages';
import type {
  ChannelInviteJson,
  ChannelJson,
  ChatJson,
  ConversationJson,
  StoredChatJson,
  WrappedKeyJson,
} from '../../client/base/protocol/chats';
import type { UserJson } from '../../client/base/protocol/people';
import type { Push } from '../kernel/push';
import {
  chatAt,
  memberId,
  memberIdsOf,
  membersOf,
  placeOfChat,
  requestsOf,
  type ChannelRecord,
  type ChatMemberRecord,
  type ChatRecord,
  type ConversationRecord,
  type InviteRecord,
  type MessageRecord,
} from './tables';
import { fileView } from '../files/views';
import { hasChatKey } from './keys';
import { lacksKey } from './missing-keys';
import type { State } from '../kernel/state';
import { userView } from '../people/views';
import { pictureUrl } from '../pictures/pictures';

/** Who asks decides what a record says: their own key, their unread messages, their likes. */
export interface Viewer {
  state: State;
  push: Push;
  user: { id: number };
}

export const viewerOf = ({ state, push }: Pick<Viewer, 'state' | 'push'>, userId: number): Viewer => ({
  state,
  push,
  user: { id: userId },
});

export const chatView = (viewer: Viewer, chat: Readonly<ChatRecord>): ChannelJson | ConversationJson =>
  chat.kind === 'channel' ? channelView(viewer, chat) : conversationView(viewer, chat);

export function channelView(viewer: Viewer, channel: Readonly<ChannelRecord>): ChannelJson {
  const { state, user } = viewer;
  const place = placeOfChat(channel);
  const member = state.chatMembers.get(memberId(place, user.id));
  const isMember = member?.confirmation != null;
  const inviter = state.users.get(member?.invited_by);
  const { kind: _kind, company_id, password: _password, ...stored } = channel;
  return {
    ...stored,
    ...readerView(viewer, channel, isMember ? member : undefined),
    company: company_id,
    image: pictureUrl(viewer, channel.image),
    pending_count: state.invitesByChannel.count(channel.id),
    request_count: requestsOf(state, place).length,
    manager: isMember && member.manager,
    membership: {
      is_member: isMember,
      joined: member?.joined ?? null,
      confirmation: member?.confirmation ?? null,
      may_manage: isMember && member.manager,
      write: isMember && mayWrite(channel, member),
      muted: member?.muted ?? null,
      is_marked_as_unread: member?.is_marked_as_unread ?? false,
      disclaimer_accepted_at: member?.disclaimer_accepted_at ?? null,
      invited_by: member?.invited_by ?? null,
      invited_by_mx_user_id: inviter?.mx_user_id ?? null,
    },
  };
}

export function conversationView(
  viewer: Viewer,
  conversation: Readonly<ConversationRecord>,
): ConversationJson {
  const { state, user } = viewer;
  const place = placeOfChat(conversation);
  const member = state.chatMembers.get(memberId(place, user.id));
  const { kind: _kind, ...stored } = conversation;
  return {
    ...stored,
    ...readerView(viewer, conversation, member),
    muted: member?.muted ?? null,
    is_marked_as_unread: member?.is_marked_as_unread ?? false,
    members: memberIdsOf(state, place)
      .filter((id) => id !== user.id)
      .map((id) => userView(viewer, state.users.get(id)!)),
  };
}

function readerView(
  { state }: Viewer,
  chat: Readonly<ChatRecord>,
  member: Readonly<ChatMemberRecord> | undefined,
): Omit<ChatJson, keyof StoredChatJson> {
  return {
    user_count: membersOf(state, placeOfChat(chat)).length,
    unread: member ? state.unreadByMember.count(member.id) : 0,
    favorite: member?.favorite ?? false,
    key_requested: member?.key_requested ?? null,
    num_members_without_keys: member ? membersWithoutKey(state, chat).length : 0,
    ...wrappedKeyView(member),
  };
}

const wrappedKeyView = (copy: Readonly<WrappedKeyJson> | undefined): WrappedKeyJson => ({
  key: copy?.key ?? null,
  key_signature: copy?.key_signature ?? null,
  signature_expiry: copy?.signature_expiry ?? null,
  key_sender: copy?.key_sender ?? null,
});

/** Also those who asked for a new copy. Chats with device encryption have no chat key that a member could lack. */
export function membersWithoutKey(state: State, chat: Readonly<ChatRecord>): Readonly<ChatMemberRecord>[] {
  if (!hasChatKey(chat)) return [];
  return membersOf(state, placeOfChat(chat)).filter(lacksKey);
}

export const mayWrite = (channel: Readonly<ChannelRecord>, member: Readonly<ChatMemberRecord>): boolean =>
  channel.writable === 'all' || member.manager || member.write;

/** A channel member as the member list shows them. */
export const channelMemberView = (
  viewer: Viewer,
  channel: Readonly<ChannelRecord>,
  member: Readonly<ChatMemberRecord>,
): UserJson => ({
  ...userView(viewer, viewer.state.users.get(member.user_id)!),
  time_joined: member.joined,
  manager: member.manager,
  may_write: mayWrite(channel, member),
  membership_requested: member.confirmation === null,
  membership_pending: false,
});

export const inviteView = (
  viewer: Viewer,
  { channel_id, sender_id, recipient_id, ...invite }: Readonly<InviteRecord>,
): ChannelInviteJson => ({
  ...invite,
  channel: channelView(viewer, viewer.state.channels.get(channel_id)!),
  sender: userView(viewer, viewer.state.users.get(sender_id)!),
  reciepient: userView(viewer, viewer.state.users.get(recipient_id)!),
});

export function messageView(viewer: Viewer, message: Readonly<MessageRecord>): MessageJson {
  const { state, user } = viewer;
  const { chat: place, sender_id, file_ids, reply_to, activity } = message;
  const chat = chatAt(state, place)!;
  const receipts = state.receiptsByMessage.get(message.id);
  const likes = state.likesByMessage.get(message.id);
  const answered = state.messages.get(reply_to);
  // Named one by one: messages go out by the thousand, and copies of the rest of a record are slow.
  return {
    id: message.id,
    time: message.time,
    kind: message.kind,
    type: message.type,
    hash: message.hash,
    encrypted: message.encrypted,
    iv: message.iv,
    text: message.text,
    messagePayload: message.messagePayload,
    metainfo: message.metainfo,
    links: message.links,
    is_forwarded: message.is_forwarded,
    deleted: message.deleted,
    is_deleted_by_manager: message.is_deleted_by_manager,
    conversation_id: chat.kind === 'conversation' ? chat.id : 0,
    channel_id: chat.kind === 'channel' ? chat.id : 0,
    verification: message.verification || null,
    sender: userView(viewer, state.users.get(sender_id)!),
    location: message.location && { ...message.location, message_id: message.id, message_hash: message.hash },
    files: file_ids.flatMap((id) => state.files.get(id) ?? []).map((file) => fileView(viewer, file)),
    // Also of files that are gone: the client then says so.
    has_file_attached: file_ids.length > 0,
    reply_to: answered ? { message_id: answered.id, message_hash: answered.hash } : null,
    broadcast: message.broadcast ?? false,
    webhook: message.webhook ?? null,
    activity_object_type_id: activity?.id ?? null,
    activity_object_type_type: activity?.type ?? null,
    unread: receipts.some(({ user_id, seen }) => user_id === user.id && seen === null),
    seen_by_others: receipts.some(({ user_id, seen }) => user_id !== sender_id && seen !== null),
    likes: likes.length,
    liked: likes.some(({ user_id }) => user_id === user.id),
    flagged: state.bookmarks.get(memberId(place, user.id) + `/${message.id}`) !== undefined,
    tags: [],
  };
}
