/*
 * Serves a user's broadcast lists: managing them, choosing their members, reading what was sent
 * and sending more. Every call first makes sure that the user may broadcast at all, and those that
 * name a list also that it is the user's own. Member ids are stored as given, while counts, member
 * listings and deliveries work with the recipients who can be reached at that moment. Reading back
 * shows one copy for each broadcast, detached from the conversation it lies in.
 */
import type { BroadcastListJson, MessageJson } from '../../client/base/protocol/messages';
import { requireContent, requireFiles } from '../chats/message-limits';
import type { MessageRecord } from '../chats/tables';
import { messageView } from '../chats/views';
import {
  boolean,
  decimal,
  integer,
  jsonIntegers,
  jsonRecord,
  jsonTexts,
  optional,
  shortText,
  text,
  texts,
} from '../kernel/fields';
import { page } from '../kernel/listing';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { hasTool } from '../marketplace/access';
import { personOf, sortPeople } from '../people/sort-people';
import { currentMemberships, hasPermission } from '../company/tables';
import { unixNow } from '../kernel/clock';
import { userView } from '../people/views';
import { deliver, mayWriteTo, recipientsOf } from './delivery';
import type { BroadcastListRecord } from './tables';

type List = Readonly<BroadcastListRecord>;

/**
 * The count is of current recipients: a list of five with one deactivated member shows 4, though
 * it still stores five ids.
 */
const listView = ({ state }: Call, list: List): BroadcastListJson => ({
  id: list.id,
  user_id: list.user_id,
  name: list.name,
  created: list.created,
  lastAction: list.last_action,
  member_count: recipientsOf(state, list).length,
});

/**
 * The copy lies in the conversation with one recipient. The 0 must follow the spread, or it would
 * be overwritten by that conversation's id.
 */
const broadcastView = (call: Call, copy: Readonly<MessageRecord>): MessageJson => ({
  ...messageView(call, copy),
  conversation_id: 0,
});

/** A list belongs to no organisation: it is enough that one of the user's allows broadcasts. */
function requireBroadcaster({ state, user }: Call): void {
  // Tool and permission have to come from the same organisation: the tool in one and the
  // permission in another are not enough.
  const isAllowed = currentMemberships(state, user.id).some(
    ({ company_id }) =>
      hasTool(state, company_id, 'broadcasts') &&
      hasPermission(state, user.id, company_id, 'create_broadcast_messages'),
  );
  if (!isAllowed) refuse('no_permission', 'You may not send broadcasts');
}

/**
 * An unknown id and somebody else's list get the same refusal, so the answer does not reveal which
 * lists exist.
 */
function requireList(call: Call, id: number): List {
  requireBroadcaster(call);
  const list = call.state.broadcastLists.get(id);
  return list?.user_id === call.user.id ? list : refuse('no_permission', 'You have no such list');
}

const requireName = (name: string): string => name || refuse('missing_values', 'The list needs a name');

/** Also people who have yet to register, such as a group may hold: they get what is sent from then on. */
function requireRecipients({ state, user }: Call, ids: number[]): number[] {
  // One person out of reach refuses the whole request, so nobody is dropped silently. An empty
  // array passes, which allows a list without members.
  return ids.every((id) => mayWriteTo(state, user.id, id))
    ? ids
    : refuse('access_to_user_not_allowed', 'You may not write to one of these people');
}

path('/broadcast/list', {}, (call) => {
  requireBroadcaster(call);
  return { lists: call.state.broadcastListsByUser.get(call.user.id).map((list) => listView(call, list)) };
});

path('/broadcast/create', { name: shortText, members: jsonIntegers }, (call, { name, members }) => {
  requireBroadcaster(call);
  const now = unixNow();
  // Name and members are checked while the argument is being built, so a refusal leaves no
  // half-made list behind.
  const list = call.state.broadcastLists.add({
    user_id: call.user.id,
    name: requireName(name),
    member_ids: requireRecipients(call, members),
    created: now,
    last_action: now,
  });
  return { list: listView(call, list) };
});

path('/broadcast/rename', { list_id: integer, name: shortText }, (call, { list_id, name }) => {
  call.state.broadcastLists.update(requireList(call, list_id), { name: requireName(name) });
  // Looked up again so that the answer is built from what the store holds after the update.
  return { list: listView(call, requireList(call, list_id)) };
});

// The delivered copies stay in their conversations.
path('/broadcast/delete', { list_id: integer }, (call, { list_id }) => {
  const { state } = call;
  state.broadcastLists.delete(requireList(call, list_id).id);
  // The broadcast records belong to the list and would otherwise point to one that is gone.
  for (const { id } of state.broadcastsByList.get(list_id)) state.broadcasts.delete(id);
  return { success: true };
});

path('/broadcast/add', { list_id: integer, members: jsonIntegers }, (call, { list_id, members }) => {
  const list = requireList(call, list_id);
  // The set drops duplicates and keeps the order: [3, 5] with [5, 8] added becomes [3, 5, 8]. The
  // order matters, since the first recipient's copy stands for the broadcast.
  const member_ids = [...new Set([...list.member_ids, ...requireRecipients(call, members)])];
  call.state.broadcastLists.update(list, { member_ids });
  return { success: true };
});

path('/broadcast/remove', { list_id: integer, members: jsonIntegers }, (call, { list_id, members }) => {
  const list = requireList(call, list_id);
  const removed = new Set(members);
  // Ids that are not on the list are ignored. No reach is checked, so somebody who can no longer
  // be written to can still be removed.
  call.state.broadcastLists.update(list, { member_ids: list.member_ids.filter((id) => !removed.has(id)) });
  return { success: true };
});

path('/broadcast/list_members', { list_id: integer, sorting: jsonTexts }, (call, { list_id, sorting }) => {
  const { state } = call;
  // Lists the same people that member_count counts; members who cannot be reached at present do
  // not appear.
  const people = recipientsOf(state, requireList(call, list_id)).map((id) =>
    personOf(state.users.get(id)!, 0),
  );
  return { list_members: sortPeople(people, sorting).map(({ id }) => userView(call, state.users.get(id)!)) };
});

path(
  '/broadcast/content',
  {
    list_id: integer,
    offset: optional(integer),
    limit: optional(integer),
    timestamp: optional(decimal),
    before_timestamp: optional(decimal),
    fields: optional(texts),
    only_messages_having_files: optional(boolean),
  },
  (
    call,
    { list_id, offset, limit, timestamp: since, before_timestamp: before, only_messages_having_files },
  ) => {
    // A broadcast whose copy no longer exists is left out by the empty array. The lower time limit
    // is included and the upper one is not, so from 100 to 200 takes a message at 100 but not one
    // at 200.
    const wanted = call.state.broadcastsByList
      .get(requireList(call, list_id).id)
      .flatMap(({ message_id }) => call.state.messages.get(message_id) ?? [])
      .filter(({ time }) => time >= (since ?? 0) && time < (before ?? Infinity))
      .filter(({ file_ids }) => !only_messages_having_files || file_ids.length > 0);
    // The offset counts from the given moment onwards, else back from the newest. The answer is oldest first.
    const picked =
      since === undefined ? page(wanted.reverse(), offset, limit).reverse() : page(wanted, offset, limit);
    // Of five messages, offset 1 and limit 2 give the third and fourth without a starting time,
    // and the second and third with one that covers all five.
    return { messages: picked.map((copy) => broadcastView(call, copy)) };
  },
);

path(
  '/broadcast/send',
  { list_id: integer, text: optional(text), files: jsonIntegers, metainfo: optional(jsonRecord) },
  (call, { list_id, text = '', files, metainfo }) => {
    const list = requireList(call, list_id);
    const file_ids = requireFiles(call, files);
    // The lookup counts on requireFiles having refused ids that the user may not use, so it has to
    // come after that call.
    if (file_ids.some((id) => call.state.files.get(id)!.encrypted))
      refuse('invalid_value', 'The recipients could not open an encrypted file');
    const message = { text, file_ids, metainfo: metainfo ? JSON.stringify(metainfo) : null };
    requireContent(message);
    // Delivery comes last because it writes to many conversations: after a refusal above, nobody
    // has received anything.
    return { message: broadcastView(call, deliver(call, list, message)) };
  },
);
