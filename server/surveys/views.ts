/*
 * Turns stored surveys and answers into what one reader may see of them. pollView gives the
 * numbers, and pollDetailsView adds people and questions to it. The privacy type, the creator and
 * maySeeVoters decide which names and counts are told, so the same record gives different views to
 * different readers.
 */
import type { PollAnswerJson, PollJson } from '../../client/base/protocol/surveys';
import { userView, type Reader } from '../people/views';
import { inviteeIdsOf, isCreator, maySeeVoters } from './access';
import { participantIdsOf, questionsOf, voterIdsOf, type Answer, type Poll, type Question } from './tables';

/**
 * Leaves out ids without a user, so the result can be shorter than the list of ids.
 */
const usersView = (reader: Reader, ids: readonly number[]) =>
  ids.flatMap((id) => reader.state.users.get(id) ?? []).map((user) => userView(reader, user));

/** A survey in lists and events: with numbers, without the people behind them. */
export function pollView(reader: Reader, poll: Poll): PollJson {
  const { state, user } = reader;
  // The underscored fields are taken out so that the record spread below does not send them. A new
  // internal field of PollRecord would reach clients unless it is taken out here too.
  const { invite_to, invite_ids: _invited, watcher_ids, archiver_ids: _archivers, ...record } = poll;
  const invitees = new Set(inviteeIdsOf(state, poll));
  // A number that fell when somebody left the invited channel would tell that they had taken part.
  const participantIds = participantIdsOf(state, poll).filter(
    (id) => invitees.has(id) || !maySeeVoters(reader, poll),
  );
  return {
    ...record,
    type: invite_to,
    creator: usersView(reader, [poll.creator_id])[0],
    hidden_results: poll.privacy_type !== 'open',
    invited_users_count: invitees.size,
    participants_count: participantIds.length,
    participated_at: state.votesByPoll.get(poll.id).find(({ user_id }) => user_id === user.id)?.time ?? null,
    is_watched: watcher_ids.includes(user.id),
  };
}

export const pollDetailsView = (reader: Reader, poll: Poll): PollJson => ({
  ...pollView(reader, poll),
  invited_users: invitedUsersView(reader, poll),
  participants: participantsView(reader, poll),
  questions: questionsOf(reader.state, poll),
});

/** Where the others are secret, an invitee still learns of their own invitation. */
export function invitedUsersView(reader: Reader, poll: Poll) {
  // The creator sees all invitees whatever the privacy type.
  const seesAll = poll.privacy_type === 'open' || isCreator(reader, poll);
  const ids = inviteeIdsOf(reader.state, poll).filter((id) => seesAll || id === reader.user.id);
  return usersView(reader, ids);
}

export const participantsView = (reader: Reader, poll: Poll) =>
  maySeeVoters(reader, poll) ? usersView(reader, participantIdsOf(reader.state, poll)) : [];

/**
 * Where the count is withheld it is null, which differs from a true 0. The limit is held against
 * the real number in either case: 3 voters reach a limit of 3, and without a limit it is never
 * reached.
 */
export function answerView(reader: Reader, poll: Poll, { type }: Question, answer: Answer): PollAnswerJson {
  const voterIds = voterIdsOf(reader.state, answer);
  return {
    ...answer,
    type,
    answer_count: poll.privacy_type !== 'anonymous' || isCreator(reader, poll) ? voterIds.length : null,
    answer_limit_reached: voterIds.length >= (answer.answer_limit ?? Infinity),
    is_selected: voterIds.includes(reader.user.id),
    users: maySeeVoters(reader, poll) ? usersView(reader, voterIds) : [],
  };
}
