import type { MessageJson } from '../../client/base/protocol/messages';
import type {
  ChannelInviteJson,
  ChannelJson,
  ChatJson,
  ConversationJson,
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
  return {
    ...commonView(viewer, channel, isMember ? member : undefined),
    company: channel.company_id,
    name: channel.name,
    type: channel.type,
    description: channel.description,
    image: pictureUrl(viewer, channel.image),
    visible: channel.visible,
    writable: channel.writable,
    inviteable: channel.inviteable,
    can_leave: channel.can_leave,
    show_activities: channel.show_activities,
    show_membership_activities: channel.show_membership_activities,
    group_id: channel.group_id,
    mx_room_id: channel.mx_room_id,
    mx_room_alias: channel.mx_room_alias,
    crypto_properties: channel.crypto_properties,
    disclaimer: channel.disclaimer,
    message_ttl: channel.message_ttl,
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
  return {
    ...commonView(viewer, conversation, member),
    muted: member?.muted ?? null,
    is_marked_as_unread: member?.is_marked_as_unread ?? false,
    members: memberIdsOf(state, place)
      .filter((id) => id !== user.id)
      .map((id) => userView(viewer, state.users.get(id)!)),
  };
}

function commonView(
  { state }: Viewer,
  chat: Readonly<ChatRecord>,
  member: Readonly<ChatMemberRecord> | undefined,
): ChatJson {
  return {
    id: chat.id,
    unique_identifier: chat.unique_identifier,
    encrypted: chat.encrypted,
    created: chat.created,
    last_action: chat.last_action,
    last_activity: chat.last_activity,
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

export const inviteView = (viewer: Viewer, invite: Readonly<InviteRecord>): ChannelInviteJson => ({
  id: invite.id,
  channel: channelView(viewer, viewer.state.channels.get(invite.channel_id)!),
  sender: userView(viewer, viewer.state.users.get(invite.sender_id)!),
  reciepient: userView(viewer, viewer.state.users.get(invite.recipient_id)!),
  text: invite.text,
  time: invite.time,
  status: invite.status,
  ...wrappedKeyView(invite),
});

export function messageView(viewer: Viewer, message: Readonly<MessageRecord>): MessageJson {
  const { state, user } = viewer;
  const chat = chatAt(state, message.chat)!;
  const receipts = state.receiptsByMessage.get(message.id);
  const likes = state.likesByMessage.get(message.id);
  const files = message.file_ids.flatMap((id) => state.files.get(id) ?? []);
  const answered = state.messages.get(message.reply_to);
  return {
    id: message.id,
    conversation_id: chat.kind === 'conversation' ? chat.id : 0,
    channel_id: chat.kind === 'channel' ? chat.id : 0,
    hash: message.hash,
    verification: message.verification || null,
    kind: message.kind,
    type: message.type,
    time: message.time,
    sender: userView(viewer, state.users.get(message.sender_id)!),
    encrypted: message.encrypted,
    iv: message.iv,
    text: message.text,
    messagePayload: message.messagePayload,
    metainfo: message.metainfo,
    links: message.links,
    location: message.location && { ...message.location, message_id: message.id, message_hash: message.hash },
    files: files.map((file) => fileView(viewer, file)),
    // Also of files that are gone: the client then says so.
    has_file_attached: message.file_ids.length > 0,
    reply_to: answered ? { message_id: answered.id, message_hash: answered.hash } : null,
    is_forwarded: message.is_forwarded,
    broadcast: message.broadcast ?? false,
    webhook: message.webhook ?? null,
    activity_object_type_id: message.activity?.id ?? null,
    activity_object_type_type: message.activity?.type ?? null,
    deleted: message.deleted,
    is_deleted_by_manager: message.is_deleted_by_manager,
    unread: receipts.some(({ user_id, seen }) => user_id === user.id && seen === null),
    seen_by_others: receipts.some(({ user_id, seen }) => user_id !== message.sender_id && seen !== null),
    likes: likes.length,
    liked: likes.some(({ user_id }) => user_id === user.id),
    flagged: state.bookmarks.get(memberId(message.chat, user.id) + `/${message.id}`) !== undefined,
    tags: [],
  };
}
