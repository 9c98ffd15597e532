/*
 * Handles the requests on a survey as a whole: creating, editing, inviting, publishing, listing,
 * archiving and deleting it. A survey starts as a draft that only its creator sees. Publishing
 * checks the invitees and questions, sets published_at and announces it; from then on its privacy
 * is fixed and invitees can only be added. Handlers fetch the survey through requirePoll or
 * requireOwnPoll before touching it, and report changes through tellPoll or announce, which leave
 * out those who may not see it.
 */
import { maySeeChannel, requireChannelMember } from '../chats/access';
import { tellChange } from '../chats/events';
import { channelView, mayWrite } from '../chats/views';
import { requirePermission } from '../company/access';
import { membershipOf } from '../company/tables';
import { unixNow } from '../kernel/clock';
import {
  boolean,
  integer,
  jsonIntegers,
  oneOf,
  optional,
  seconds,
  text,
  type Values,
} from '../kernel/fields';
import { page } from '../kernel/listing';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { requireTool } from '../marketplace/access';
import { mayReach } from '../people/reach';
import {
  inviteeIdsOf,
  isCreator,
  isInvited,
  isOver,
  maySeePoll,
  noSuchPoll,
  readerIdsOf,
  requireOwnPoll,
  requirePoll,
} from './access';
import { announce, tellPoll } from './events';
import { answersOf, deleteQuestion, questionsOf, type Poll } from './tables';
import { requireTimes } from './times';
import { invitedUsersView, participantsView, pollDetailsView, pollView } from './views';

const poll_id = integer;
/**
 * Accepted where a poll_id is sent as well, but not read there: the survey's own company_id
 * counts.
 */
const company_id = optional(integer);
const inviteType = oneOf('users', 'channels');
const headerFields = {
  name: text,
  description: optional(text),
  hidden_results: optional(boolean),
  privacy_type: optional(oneOf('open', 'hidden', 'anonymous')),
  start_time: optional(seconds),
  end_time: optional(seconds),
};

/**
 * Fills in each field that was left out, so an edit replaces the whole header: without a
 * description, the old one becomes empty.
 */
function headerOf(form: Values<typeof headerFields>) {
  const { name, description = '', start_time = null, end_time = null } = form;
  if (!name.trim()) refuse('missing_values', 'A survey needs a name');
  requireTimes(start_time, end_time);
  // A missing start or end counts as infinitely far away and passes. Equal times are refused, as
  // such a survey would have no duration.
  if ((start_time ?? -Infinity) >= (end_time ?? Infinity))
    refuse('invalid_value', 'The start must be before the end');
  // privacy_type wins if both are sent. hidden_results alone gives 'hidden', and neither gives
  // 'open'.
  const privacy_type = form.privacy_type ?? (form.hidden_results ? 'hidden' : 'open');
  return { name, description, start_time, end_time, privacy_type };
}

/**
 * Strict comparison is enough because the header holds only texts, numbers and nulls. An array in
 * it would never be equal.
 */
const hasHeader = (poll: Poll, header: ReturnType<typeof headerOf>) =>
  Object.entries(header).every(([name, value]) => poll[name as keyof Poll] === value);

path('/poll/create', { company_id: integer, ...headerFields }, (call, form) => {
  const { state, user } = call;
  requirePermission(call, form.company_id, 'create_polls');
  requireTool(state, form.company_id, 'survey');
  const header = headerOf(form);
  // The same empty draft once more comes from a client that missed the first answer.
  const repeated = state.pollsByCompany
    .get(form.company_id)
    .find(
      (poll) =>
        isCreator(call, poll) &&
        !state.questionsByPoll.count(poll.id) &&
        !poll.invite_ids.length &&
        hasHeader(poll, header),
    );
  // A draft found above is returned without a new row. A new one has its creator as watcher, which
  // is what brings them news of answers.
  const poll =
    repeated ??
    state.polls.add({
      ...header,
      company_id: form.company_id,
      creator_id: user.id,
      created: unixNow(),
      modified: unixNow(),
      published_at: null,
      invite_to: 'users',
      invite_ids: [],
      watcher_ids: [user.id],
      archiver_ids: [],
    });
  return { poll: pollDetailsView(call, poll) };
});

path('/poll/edit', { company_id, poll_id, ...headerFields }, (call, form) => {
  const poll = requireOwnPoll(call, form.poll_id);
  const header = headerOf(form);
  // Name, description and times may still change after publishing. As a missing privacy_type is
  // read as 'open', the edit of a published hidden survey has to send its privacy again.
  if (poll.published_at !== null && header.privacy_type !== poll.privacy_type)
    refuse('request_denied', 'People have voted on the promise of this privacy');
  // Adding people ends with an edit that changes nothing, which is no news to the invitees.
  const inviteeIds = hasHeader(poll, header) ? [] : inviteeIdsOf(call.state, poll);
  call.state.polls.update(poll, { ...header, modified: unixNow() });
  // The creator is told of each edit, even one that changes nothing. For a draft, the invitees
  // fall out in tellPoll, since they may not see it yet.
  tellPoll(call, poll, [poll.creator_id, ...inviteeIds], 'edited', 'poll_edited');
  return { poll: pollDetailsView(call, poll) };
});

path('/poll/details', { company_id, poll_id }, (call, form) => ({
  poll: pollDetailsView(call, requirePoll(call, form.poll_id)),
}));

const constraint = oneOf('created_by_and_not_archived', 'invited_and_not_archived', 'archived_or_over');

path('/poll/list', { company_id: integer, constraint }, (call, form) => {
  const { state, user } = call;
  if (!membershipOf(state, user.id, form.company_id)) noSuchPoll();
  const fits = (poll: Poll) => {
    const isArchived = poll.archiver_ids.includes(user.id);
    // A draft whose end has passed is not listed as over; it stays with the creator's own surveys.
    if (form.constraint === 'archived_or_over')
      return isArchived || (poll.published_at !== null && isOver(poll));
    // The end time plays no part here, so a survey that is over remains in these lists too until
    // the user archives it.
    return (
      !isArchived && (form.constraint === 'invited_and_not_archived' ? isInvited : isCreator)(call, poll)
    );
  };
  const polls = state.pollsByCompany
    .get(form.company_id)
    .filter((poll) => maySeePoll(call, poll) && fits(poll));
  // Newest first, and the higher id first among surveys of the same second.
  return {
    polls: polls.sort((a, b) => b.created - a.created || b.id - a.id).map((poll) => pollView(call, poll)),
  };
});

path('/poll/delete', { poll_id }, (call, form) => {
  const poll = requireOwnPoll(call, form.poll_id);
  // Invitees of a draft are filtered out here, so they do not hear of a survey they never saw.
  const readerIds = readerIdsOf(call.state, poll, [poll.creator_id, ...inviteeIdsOf(call.state, poll)]);
  tellChange(call, readerIds, 'deleted', 'poll', () => ({ id: poll.id }));
  // The questions go first, so that none is left pointing to a survey that is gone.
  for (const question of questionsOf(call.state, poll)) deleteQuestion(call.state, question);
  return { success: call.state.polls.delete(poll.id) };
});

path(
  '/poll/invite',
  { company_id, poll_id, invite_to: inviteType, invite_ids: jsonIntegers },
  (call, form) => {
    const { state } = call;
    const poll = requireOwnPoll(call, form.poll_id);
    const { invite_to, invite_ids: ids } = form;
    // Changing between users and channels makes every id new, as the same number then means
    // something else.
    const added = ids.filter((id) => invite_to !== poll.invite_to || !poll.invite_ids.includes(id));
    // Only new ids are checked, so an earlier invitee whom the caller can no longer reach does not
    // block the request.
    for (const id of added) requireInvitable(call, poll, invite_to, id);
    if (poll.published_at === null) {
      // A draft takes the list as sent, a published survey only grows: with 3 and 4 stored,
      // sending 4 and 5 leaves 4 and 5 in a draft, but 3, 4 and 5 once published.
      state.polls.update(poll, { invite_to, invite_ids: ids });
      return { success: true };
    }
    if (invite_to !== poll.invite_to) refuse('invalid_value', 'A survey invites either users or channels');
    // Must be read before the update. Afterwards it would include the new people, and announce
    // would find no newcomers. Somebody already invited through another channel is thus not
    // notified twice.
    const formerInvitees = inviteeIdsOf(state, poll);
    state.polls.update(poll, { invite_ids: [...poll.invite_ids, ...added] });
    announce(call, poll, added, formerInvitees);
    return { success: true };
  },
);

/**
 * Refuses unless the caller may invite this user or channel. A channel must belong to the survey's
 * organisation, and the caller must be a member who may write there, because announce posts an
 * event in it.
 */
function requireInvitable(call: Call, { company_id }: Poll, type: Poll['invite_to'], id: number): void {
  requirePermission(
    call,
    company_id,
    type === 'users' ? 'invite_contacts_to_polls' : 'invite_channels_to_polls',
  );
  if (type === 'users') {
    if (!membershipOf(call.state, id, company_id) || !mayReach(call.state, call.user.id, id))
      refuse('no_permission', 'Only colleagues can be invited');
    return;
  }
  const { chat, member } = requireChannelMember(call, id);
  if (chat.company_id !== company_id || !mayWrite(chat, member))
    refuse('no_permission', 'You may not write in this channel');
}

path('/poll/publish', { poll_id }, (call, form) => {
  const { state } = call;
  const poll = requireOwnPoll(call, form.poll_id);
  // A repeated request succeeds without announcing the survey again.
  if (poll.published_at !== null) return { success: true };
  requirePermission(call, poll.company_id, 'create_polls');
  // A right may have been lost since the draft was saved.
  const inviteIds = poll.invite_to === 'users' ? inviteeIdsOf(state, poll) : poll.invite_ids;
  // Users who left the organisation were dropped above and do not stop the publishing. Anyone else
  // who may not be invited does.
  for (const id of inviteIds) requireInvitable(call, poll, poll.invite_to, id);
  const questions = questionsOf(state, poll);
  if (
    !inviteIds.length ||
    !questions.length ||
    questions.some((one) => !one.name.trim() || answersOf(state, one).length < 2)
  )
    refuse('missing_values', 'A survey needs invitees, and questions with two answers each');
  // Has to come before announce: invitees may see only a published survey, so tellPoll would
  // otherwise skip them.
  state.polls.update(poll, { published_at: unixNow() });
  announce(call, poll, poll.invite_ids);
  return { success: true };
});

/**
 * Removing the id before adding it keeps it from appearing twice. With 3, 5 and 7, putting in 5
 * gives 3, 7, 5, and taking it out gives 3, 7.
 */
const withOrWithout = (ids: number[], id: number, isIn: boolean) =>
  ids.filter((other) => other !== id).concat(isIn ? [id] : []);

// Archiving is personal: any reader may do it, and the survey stays where it was for everybody
// else.
path('/poll/archive', { poll_id, archive: boolean }, (call, form) => {
  const poll = requirePoll(call, form.poll_id);
  call.state.polls.update(poll, {
    archiver_ids: withOrWithout(poll.archiver_ids, call.user.id, form.archive),
  });
  // There is no event for the archive. This one makes the user's devices list their surveys anew.
  tellPoll(call, poll, [call.user.id], 'watched');
  return { success: true };
});

path('/poll/watch', { poll_id, watch: boolean }, (call, form) => {
  const poll = requirePoll(call, form.poll_id);
  // Watchers are the ones told when somebody stores an answer.
  call.state.polls.update(poll, { watcher_ids: withOrWithout(poll.watcher_ids, call.user.id, form.watch) });
  tellPoll(call, poll, [call.user.id], 'watched');
  return { success: true };
});

path('/poll/list_invites', { poll_id, type: inviteType, offset: integer, limit: integer }, (call, form) => {
  const { state, user } = call;
  const poll = requireOwnPoll(call, form.poll_id);
  // Asking for the kind that the survey does not invite gives an empty list, not a refusal.
  if (form.type !== poll.invite_to) return { invites: [] };
  if (form.type === 'users') return { invites: page(invitedUsersView(call, poll), form.offset, form.limit) };
  // Channels that are gone or hidden from the creator are removed before paging, so they leave no
  // gaps in a page.
  const channels = poll.invite_ids
    .flatMap((id) => state.channels.get(id) ?? [])
    .filter((channel) => maySeeChannel(state, channel, user.id));
  return { invites: page(channels, form.offset, form.limit).map((channel) => channelView(call, channel)) };
});

path('/poll/list_invited_users', { poll_id }, (call, form) => ({
  invited_users: invitedUsersView(call, requirePoll(call, form.poll_id)),
}));

path('/poll/list_participants', { poll_id }, (call, form) => ({
  participants: participantsView(call, requirePoll(call, form.poll_id)),
}));
