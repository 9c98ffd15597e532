/*
 * Decides who may see, change and answer a survey. The small predicates build on one another:
 * invitation needs publication, and sight needs membership, the survey tool, and being creator or
 * invitee. The require functions form a chain from visible to own to draft, each adding one
 * condition and refusing when it fails.
 */
import { readersOf } from '../chats/access';
import type { Caller } from '../company/access';
import { membershipOf } from '../company/tables';
import { unixNow } from '../kernel/clock';
import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';
import { hasTool } from '../marketplace/access';
import type { Poll } from './tables';

// A survey that somebody may not see is refused like one that does not exist.
export const noSuchPoll = (): never => refuse('no_permission', 'You have no access to this survey');

/** An invited channel invites whoever is its member at this moment. */
export function inviteeIdsOf(state: State, poll: Poll): number[] {
  // People who left the organisation drop out here, though their ids stay in invite_ids.
  if (poll.invite_to === 'users')
    return poll.invite_ids.filter((id) => membershipOf(state, id, poll.company_id));
  const channels = poll.invite_ids.flatMap((id) => state.channels.get(id) ?? []);
  // Somebody who reads two of the invited channels is listed once.
  return [...new Set(channels.flatMap((channel) => readersOf(state, channel)))];
}

/**
 * A draft may already hold invite_ids, but nobody counts as invited before it is published.
 */
export const isInvited = ({ state, user }: Caller, poll: Poll): boolean =>
  poll.published_at !== null && inviteeIdsOf(state, poll).includes(user.id);

export const isCreator = ({ user }: Caller, poll: Poll): boolean => poll.creator_id === user.id;

/**
 * The second of end_time itself still belongs to the survey, and one without an end is never over.
 */
export const isOver = ({ end_time }: Poll): boolean => end_time !== null && end_time < unixNow();

export const isRunning = (poll: Poll): boolean =>
  poll.published_at !== null && (poll.start_time ?? 0) <= unixNow() && !isOver(poll);

/**
 * Being the creator is not enough: whoever loses the membership loses sight of their own surveys
 * too.
 */
export const maySeePoll = (call: Caller, poll: Poll): boolean =>
  !!membershipOf(call.state, call.user.id, poll.company_id) &&
  hasTool(call.state, poll.company_id, 'survey') &&
  (isCreator(call, poll) || isInvited(call, poll));

/**
 * maySeePoll reads no more of the user than the id, so a bare id can stand in for a signed-in
 * caller.
 */
export const readerIdsOf = (state: State, poll: Poll, userIds: number[]): number[] =>
  userIds.filter((id) => maySeePoll({ state, user: { id } }, poll));

/** Who took part, and who chose what. */
export const maySeeVoters = (call: Caller, poll: Poll): boolean =>
  poll.privacy_type === 'open' || (poll.privacy_type === 'hidden' && isCreator(call, poll));

export function requirePoll(call: Caller, id: number | undefined): Poll {
  const poll = call.state.polls.get(id);
  return poll && maySeePoll(call, poll) ? poll : noSuchPoll();
}

/**
 * Visibility is checked first, so only people who can see the survey learn that it belongs to
 * someone else.
 */
export function requireOwnPoll(call: Caller, id: number | undefined): Poll {
  const poll = requirePoll(call, id);
  return isCreator(call, poll) ? poll : refuse('no_permission', 'Only its creator may do this with a survey');
}

/** Questions and answers are fixed once people can vote on them. */
export function requireDraft(call: Caller, id: number | undefined): Poll {
  const poll = requireOwnPoll(call, id);
  return poll.published_at === null ? poll : refuse('request_denied', 'The survey is published');
}

export const hasRunningPoll = (state: State, channel: { id: number; company_id: number }): boolean =>
  state.pollsByCompany
    .get(channel.company_id)
    .some((poll) => poll.invite_to === 'channels' && poll.invite_ids.includes(channel.id) && isRunning(poll));
