/*
 * Lets the two members of a conversation call each other and keeps the record of each call.
 * Creating a call stores it, tells both parties and adds a line to the chat; a reaction passes
 * through statusAfter, and only a changed status is stored, announced and noted in the chat. Pings
 * merely renew alive_at. The status shown to clients comes from statusOf, which judges silence at
 * the moment of reading, so it can differ from the stored one.
 */
import type { CallJson } from '../../client/base/protocol/calls';
import { requireConversation } from '../chats/access';
import { tellUnread } from '../chats/events';
import { addChatEvent, markRead } from '../chats/messages';
import { chatAt, memberIdsOf, memberOf, placeOf } from '../chats/tables';
import { currentMemberships, hasPermission } from '../company/tables';
import { unixNow } from '../kernel/clock';
import { integer, oneOf, optional, shortText } from '../kernel/fields';
import { type Call, path } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';
import { hasTool } from '../marketplace/access';
import { isActive } from '../people/directory';
import { userView } from '../people/views';
import { type CallRecord, findOwnCall, isOpen, partiesOf, statusOf } from './tables';

const target = { target: oneOf('conversation'), target_id: integer };

/** The organisations of a user that have calls. */
const callCompaniesOf = (state: State, userId: number): number[] =>
  currentMemberships(state, userId)
    .map(({ company_id }) => company_id)
    .filter((id) => hasTool(state, id, 'voip'));

/** Only the two members of a conversation call each other. */
function callableUsers(request: Call, conversationId: number) {
  // With any other number of members the list is empty rather than an error. It can include the
  // user who asks, whom /call/create therefore rules out itself.
  const { state } = request;
  const ids = memberIdsOf(state, requireConversation(request, conversationId).place);
  return (ids.length === 2 ? ids : [])
    .flatMap((id) => state.users.get(id) ?? [])
    .filter((user) => isActive(user) && callCompaniesOf(state, user.id).length);
}

/**
 * A missing id, an unknown id and a call between others all get the same refusal.
 */
const requireOwnCall = ({ state, user }: Call, id: number | undefined) =>
  findOwnCall(state, user.id, id) ?? refuse('no_permission', 'You have no access to this call');

function callView(request: Call, call: Readonly<CallRecord>): CallJson {
  const { id, verification, type, created_at } = call;
  // Relies on partiesOf giving the caller first. A party without a user record is left undefined.
  const [caller, callee] = partiesOf(call).map((userId) => {
    const user = request.state.users.get(userId);
    return user && userView(request, user);
  });
  return {
    ...{ id, verification, caller, callee, type, created_at },
    ...{ target: 'conversation', target_id: call.conversation_id },
    status: statusOf(call),
    turn_server: request.state.turnServer,
  };
}

/** A caller reports a busy callee as "decline", and a callee who declines reports "hangup". */
function statusAfter(call: Readonly<CallRecord>, isCallee: boolean, reaction: string): CallRecord['status'] {
  // A finished call keeps its status, so a late or repeated reaction counts as no change and
  // /call/react tells nobody.
  if (!isOpen(call)) return call.status;
  if (reaction === 'accept') return 'accepted';
  if (call.status === 'accepted') return 'ended';
  // For a call not yet accepted, the caller's "hangup" gives "canceled" and the caller's "decline"
  // gives "declined"; from the callee, both give "declined".
  return isCallee || reaction === 'decline' ? 'declined' : 'canceled';
}

/** Whoever takes or declines a call has not missed it. */
function noteInChat(request: Call, call: Readonly<CallRecord>, isCallee: boolean): void {
  // Runs after the update in /call/react, and reads the new status from the record.
  const { state, user } = request;
  const place = placeOf('conversation', call.conversation_id);
  const chat = chatAt(state, place);
  if (!chat) return;
  // An accepted call counts as noticed by both parties, a call that the callee ends by the callee
  // alone. When the caller ends it nobody is marked, so the line stays unread for a callee who
  // never answered.
  const isTaken = call.status === 'accepted';
  // Two people may have called each other.
  const aware = isTaken ? partiesOf(call) : isCallee ? [user.id] : [];
  for (const member of aware.flatMap((id) => memberOf(state, place, id) ?? [])) {
    // Takes all unread starts of calls in this conversation, not just that of the present call.
    const lines = state.unreadByMember
      .get(member.id)
      .flatMap(({ message_id }) => state.messages.get(message_id) ?? [])
      .filter(({ kind }) => kind === 'call_start');
    if (markRead(request, member, lines).length) tellUnread(request, chat, member);
  }
  // Any change other than to "accepted" closes the call, so this line is added once for each call.
  if (!isTaken) addChatEvent(request, chat, user.id, 'call_ended');
}

path('/call/list_callable_users', target, (request, { target_id }) => ({
  users: callableUsers(request, target_id).map((user) => userView(request, user)),
}));

path('/call/get_turn_server', {}, ({ state, user }) => {
  if (!callCompaniesOf(state, user.id).length) refuse('no_permission', 'Your organisation has no calls');
  return { turn_server: state.turnServer };
});

path(
  '/call/create',
  { type: oneOf('audio', 'video'), ...target, callee_id: integer, verification: shortText },
  (request, { type, target_id, callee_id, verification }) => {
    const { state, push, user } = request;
    const callee = callableUsers(request, target_id).find(({ id }) => id === callee_id && id !== user.id);
    // One organisation of the caller that has calls and grants the right is enough; the callee
    // need not belong to it.
    const mayCall = callCompaniesOf(state, user.id).some((companyId) =>
      hasPermission(state, user.id, companyId, 'create_voip_calls'),
    );
    if (!mayCall || !callee) return refuse('no_permission', 'You cannot call this user');
    // Comes after the general refusal, so only somebody who could otherwise call learns of this
    // setting.
    if (!callee.allows_voip_calls) refuse('no_permission', 'callee does not want voip calls');
    const now = unixNow();
    // The silence is counted from the creation: without a ping, a call created at 1000 is still
    // "created" at 1060 and "missed" at 1061.
    const record = state.calls.add({
      ...{ verification, type, caller_id: user.id, callee_id, conversation_id: target_id },
      ...{ status: 'created', created_at: now, alive_at: now },
    });
    const call = callView(request, record);
    push.notify(partiesOf(record), 'call_created', { call });
    // The line that noteInChat later looks for by its kind, to mark it as read.
    addChatEvent(request, requireConversation(request, target_id).chat, user.id, 'call_start');
    return { call };
  },
);

path('/call/get', { call_id: integer }, (request, { call_id }) => ({
  call: callView(request, requireOwnCall(request, call_id)),
}));

path(
  '/call/react',
  // A client also reports the end of a call that was never created.
  { call_id: optional(integer), reaction: oneOf('accept', 'decline', 'hangup') },
  (request, { call_id, reaction }) => {
    // Without an id this refuses, so such a report changes nothing.
    const call = requireOwnCall(request, call_id);
    const isCallee = request.user.id === call.callee_id;
    if (reaction === 'accept' && !isCallee) refuse('no_permission', 'Only the callee accepts a call');
    const status = statusAfter(call, isCallee, reaction);
    if (status !== call.status) {
      // Renewing alive_at matters for a late accept: after more than 60 silent seconds, statusOf
      // would otherwise show the accepted call as "ended" at once.
      request.state.calls.update(call, { status, alive_at: unixNow() });
      request.push.notify(partiesOf(call), 'call_changed', { call: callView(request, call) });
      noteInChat(request, call, isCallee);
    }
    return { success: true };
  },
);

path('/call/ping', { call_id: optional(integer) }, (request, { call_id }) => {
  // Either party's ping is enough to keep the call from counting as silent.
  request.state.calls.update(requireOwnCall(request, call_id), { alive_at: unixNow() });
  return { success: true };
});
