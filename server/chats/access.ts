import type { Caller } from '../company/access';
import { currentMemberships, membershipOf } from '../company/tables';
import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';
import {
  chatAt,
  managerIdsOf,
  memberIdsOf,
  memberOf,
  placeOf,
  placeOfChat,
  type ChannelRecord,
  type ChatMemberRecord,
  type ChatPlace,
  type ChatRecord,
  type ChatType,
  type ConversationRecord,
  type MessageRecord,
} from './tables';
import { mayWrite } from './views';

// Who may do what in a chat. Each "require…" refuses or returns what it found. A chat that somebody
// may not see is refused like one that does not exist, so that numbers tell nothing.

export interface OwnChat<C extends ChatRecord = ChatRecord> {
  chat: Readonly<C>;
  place: ChatPlace;
  member: Readonly<ChatMemberRecord>;
}

const noSuchChat = (): never => refuse('no_permission', 'You have no access to this chat');

/** Forms name a chat by the one of two fields that fits its type. */
export function placeFromForm(form: { channel_id?: number; conversation_id?: number }): ChatPlace {
  const { channel_id, conversation_id } = form;
  if (channel_id) return placeOf('channel', channel_id);
  if (conversation_id) return placeOf('conversation', conversation_id);
  return refuse('missing_values', 'Neither a channel nor a conversation was named');
}

/** The chat with the user's place in it. Undefined for everybody else, also for who has left the organisation. */
export function findOwnChat({ state, user }: Caller, place: ChatPlace): OwnChat | undefined {
  const chat = chatAt(state, place);
  const member = chat && mayBeIn(state, chat, user.id) ? memberOf(state, place, user.id) : undefined;
  return chat && member && { chat, place, member };
}

export const requireMember = (call: Caller, place: ChatPlace): OwnChat =>
  findOwnChat(call, place) ?? noSuchChat();

export const requireConversation = (call: Caller, id: number): OwnChat<ConversationRecord> =>
  requireMember(call, placeOf('conversation', id)) as OwnChat<ConversationRecord>;

export const requireChannelMember = (call: Caller, id: number): OwnChat<ChannelRecord> =>
  requireMember(call, placeOf('channel', id)) as OwnChat<ChannelRecord>;

export function requireManager(call: Caller, id: number): OwnChat<ChannelRecord> {
  const own = requireChannelMember(call, id);
  return own.member.manager ? own : refuse('no_permission', 'Only managers of the channel may do this');
}

/** A channel that the user may find: their own, a visible one of their organisation, or one they are invited to. */
export function requireChannel({ state, user }: Caller, id: number): Readonly<ChannelRecord> {
  const channel = state.channels.get(id);
  return channel && maySeeChannel(state, channel, user.id) ? channel : noSuchChat();
}

export function maySeeChannel(state: State, channel: Readonly<ChannelRecord>, userId: number): boolean {
  if (!mayBeIn(state, channel, userId)) return false;
  return (
    isOffered(state, channel) ||
    memberOf(state, placeOfChat(channel), userId) !== undefined ||
    state.invitesByRecipient.get(userId).some(({ channel_id }) => channel_id === channel.id)
  );
}

/**
 * Whether everybody in the organisation may find the channel. Somebody manages it while there are people inside; once
 * all have left, whoever asks to be let in would ask nobody.
 */
export const isOffered = (state: State, channel: Readonly<ChannelRecord>): boolean =>
  channel.visible && (!needsAdmission(channel) || managersOf(state, channel).length > 0);

/** Whether somebody inside has to let people in, and to hand over the key. */
export const needsAdmission = ({ encrypted, type }: Readonly<ChannelRecord>): boolean =>
  encrypted || type === 'closed';

/** Members read their chats; a visible public channel is open to the whole organisation. */
export function mayRead(state: State, place: ChatPlace, userId: number): boolean {
  const chat = chatAt(state, place);
  if (!chat || !mayBeIn(state, chat, userId)) return false;
  if (memberOf(state, place, userId)) return true;
  return chat.kind === 'channel' && chat.type === 'public' && chat.visible;
}

export const requireReadable = ({ state, user }: Caller, place: ChatPlace): Readonly<ChatRecord> =>
  mayRead(state, place, user.id) ? chatAt(state, place)! : noSuchChat();

/** Members who may follow the chat at this moment: who has left the organisation gets no more events. */
export const readersOf = (state: State, chat: Readonly<ChatRecord>): number[] =>
  memberIdsOf(state, placeOfChat(chat)).filter((id) => mayBeIn(state, chat, id));

/** Managers who may follow the channel at this moment. Others keep the role in case they return. */
export const managersOf = (state: State, channel: Readonly<ChannelRecord>): number[] =>
  managerIdsOf(state, placeOfChat(channel)).filter((id) => mayBeIn(state, channel, id));

/** A conversation belongs to no organisation, but whoever has none any more is out of everything. */
export const mayBeIn = (state: State, chat: Readonly<ChatRecord>, userId: number): boolean =>
  chat.kind === 'conversation'
    ? currentMemberships(state, userId).length > 0
    : membershipOf(state, userId, chat.company_id) !== undefined;

/** For forms that name a chat by type and id, in differently called fields. */
export const requireMemberOf = (call: Caller, type: ChatType, id: number): OwnChat =>
  requireMember(call, placeOf(type, id));

export function requireMessage(
  call: Caller,
  messageId: number,
): OwnChat & { message: Readonly<MessageRecord> } {
  const message = call.state.messages.get(messageId);
  if (!message) return refuse('no_permission', 'There is no such message');
  return { ...requireMember(call, message.chat), message };
}

/** For what is only told about a message: an open channel shows it to whoever looks in. */
export function requireReadableMessage(call: Caller, messageId: number) {
  const message = call.state.messages.get(messageId);
  if (!message) return refuse('no_permission', 'There is no such message');
  return { chat: requireReadable(call, message.chat), message };
}

export function requireWriting({ chat, member }: OwnChat): void {
  if (chat.kind === 'channel' && !mayWrite(chat, member)) {
    refuse('no_permission', 'Only chosen members write in this channel');
  }
}

/** Managers delete what others have put into their channel, messages and files alike, where the organisation allows it. */
export const mayDeleteOthers = (call: Caller, { chat, member }: OwnChat): boolean =>
  chat.kind === 'channel' &&
  member.manager &&
  companySettings(call, chat).some(
    (settings) => settings['can_delete_messages'] && settings['channelmanager_can_delete_messages'],
  );

/** A conversation belongs to no organisation: what one of the user's allows there holds. */
export function companySettings({ state, user }: Caller, chat: Readonly<ChatRecord>) {
  const ids =
    chat.kind === 'channel'
      ? [chat.company_id]
      : currentMemberships(state, user.id).map(({ company_id }) => company_id);
  return ids.flatMap((id) => {
    const company = state.companies.get(id);
    return company ? [company.settings] : [];
  });
}
