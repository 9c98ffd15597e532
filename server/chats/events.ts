import type { ObjectChange, PushEvent } from '../../client/base/protocol/push-events';
import type { Call } from '../kernel/path';
import {
  memberIdsOf,
  placeOfChat,
  type ChannelRecord,
  type ChatMemberRecord,
  type ChatRecord,
  type MessageRecord,
} from './tables';
import { unixNow } from '../kernel/clock';
import { readersOf } from './access';
import { chatView, messageView, viewerOf, type Viewer } from './views';

// What clients are told after a change. Events may reach the device that made the change as well,
// except where the client counts them.

type Teller = Pick<Call, 'state' | 'push'>;

/** The event "object_change", with the object as each receiver sees it. */
export function tellChange(
  teller: Teller,
  userIds: Iterable<number>,
  event: ObjectChange['event'],
  type: ObjectChange['type'],
  view: (viewer: Viewer) => unknown,
): void {
  const time = unixNow();
  for (const id of new Set(userIds)) {
    if (!teller.push.isOnline(id)) continue;
    teller.push.notify([id], 'object_change', { event, type, object: view(viewerOf(teller, id)), time });
  }
}

export const tellChatChange = (
  teller: Teller,
  userIds: Iterable<number>,
  event: ObjectChange['event'],
  chat: Readonly<ChatRecord>,
): void => tellChange(teller, userIds, event, chat.kind, (viewer) => chatView(viewer, chat));

export const tellMessageChange = (
  teller: Teller,
  userIds: Iterable<number>,
  event: ObjectChange['event'],
  message: Readonly<MessageRecord>,
): void => tellChange(teller, userIds, event, 'message', (viewer) => messageView(viewer, message));

/** One of the "channel_…" events. */
export const tellChannel = (
  { push }: Teller,
  userIds: Iterable<number>,
  event: `channel_${string}` & PushEvent,
  channel: Pick<ChannelRecord, 'id'>,
  more: Record<string, unknown> = {},
): void => push.notify(userIds, event, { channel: { id: channel.id }, ...more });

/** Devices share the keys of a device-encrypted channel by this list, so it also goes to whoever has just left. */
export function tellMembersChanged(
  { state, push }: Teller,
  channel: Readonly<ChannelRecord>,
  changedId: number,
): void {
  if (channel.type !== 'encrypted') return;
  const users = memberIdsOf(state, placeOfChat(channel));
  const object = { id: channel.id, mx_room_id: channel.mx_room_id };
  const change = { event: 'members_changed', type: 'channel', object, time: unixNow() } as const;
  push.notify(users, 'object_change', { ...change, users });
  if (!users.includes(changedId)) push.notify([changedId], 'object_change', { ...change, users: [] });
}

export const tellChannelModified = (
  teller: Teller,
  channel: Readonly<ChannelRecord>,
  property: string,
): void =>
  tellChannel(teller, readersOf(teller.state, channel), 'channel_modified', channel, {
    property,
    new_value: channel[property as keyof ChannelRecord] ?? null,
  });

/** Tells a user's devices how much of a chat they still have to read. */
export function tellUnread(teller: Teller, chat: Readonly<ChatRecord>, member: ChatMemberRecord): void {
  const { push, state } = teller;
  if (chat.kind === 'conversation') {
    tellChatChange(teller, [member.user_id], 'unread_count_changed', chat);
  } else if (state.unreadByMember.count(member.id) === 0) {
    // The client takes this event for "nothing left to read".
    tellChannel(teller, [member.user_id], 'channel_unread_count_changed', chat);
  }
  push.notify([member.user_id], 'chat_marked_as_read_changed', {
    chatId: chat.id,
    chatType: chat.kind,
    isMarkedAsUnread: member.is_marked_as_unread,
  });
}

/** Members see a message that already is in their chat differently now. */
export function tellMessagesChanged(
  { state, push }: Teller,
  userIds: Iterable<number>,
  messages: readonly Readonly<MessageRecord>[],
): void {
  if (!messages.length) return;
  for (const id of userIds) {
    if (!push.isOnline(id)) continue;
    const viewer = viewerOf({ state, push }, id);
    push.notify(
      [id],
      'message_changed',
      messages.map((message) => messageView(viewer, message)),
    );
  }
}
