/*
 * Turns one message to a list into ordinary messages in separate conversations. Who receives it is
 * worked out anew at every delivery from the stored member ids, so a list may hold people who get
 * nothing for now. A missing conversation is created on the way, and one copy is then recorded as
 * the broadcast itself.
 */
import { findTalk } from '../chats/conversations.paths';
import { tellChatChange } from '../chats/events';
import { putMember } from '../chats/membership';
import { sendMessage, type NewMessage } from '../chats/messages';
import type { ConversationRecord, MessageRecord } from '../chats/tables';
import type { Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';
import { randomToken } from '../people/create';
import { isActive } from '../people/directory';
import { unixNow } from '../kernel/clock';
import { mayReach } from '../people/reach';
import type { BroadcastListRecord } from './tables';

/**
 * Guards the adding of members as well as each delivery, and never lets the sender be a recipient.
 */
export const mayWriteTo = (state: State, senderId: number, id: number): boolean =>
  id !== senderId && mayReach(state, senderId, id);

/** Not who has yet to register, was deactivated, or has left the sender's organisations. */
export const recipientsOf = (state: State, list: Readonly<BroadcastListRecord>): number[] =>
  list.member_ids.filter((id) => mayWriteTo(state, list.user_id, id) && isActive(state.users.get(id)!));

/** Puts a copy into the sender's conversation with each recipient, and returns the first. */
export function deliver(
  call: Call,
  list: Readonly<BroadcastListRecord>,
  message: NewMessage,
): Readonly<MessageRecord> {
  const { state } = call;
  // The map sends to everybody on the way; the destructuring merely keeps the first copy.
  const [first] = recipientsOf(state, list).map((id) =>
    sendMessage(call, conversationWith(call, id), { ...message, broadcast: true }),
  );
  // Without recipients nothing has been sent, and the refusal comes before the broadcast is
  // recorded.
  if (!first) refuse('missing_values', 'The list has no recipients');
  state.broadcasts.add({ list_id: list.id, message_id: first.id });
  state.broadcastLists.update(list, { last_action: unixNow() });
  return first;
}

/** A new one is not encrypted: only a client can make its key. */
function conversationWith(call: Call, otherId: number): Readonly<ConversationRecord> {
  const people = [call.user.id, otherId];
  // The search is for these two people together, so a conversation they share with a third does
  // not serve.
  const known = findTalk(call, people);
  if (known) return known;
  const now = unixNow();
  const conversation = call.state.conversations.add({
    kind: 'conversation',
    unique_identifier: randomToken(),
    encrypted: false,
    created: now,
    last_action: now,
    last_activity: now,
  });
  // Both are made members before the new conversation is announced to them.
  for (const id of people) putMember(call.state, conversation, id);
  tellChatChange(call, people, 'created', conversation);
  return conversation;
}
