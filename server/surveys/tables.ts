/*
 * Defines how surveys, their questions, answers and votes are stored, and reads them back in
 * order. Questions point to their survey and answers to their question by id, while a vote carries
 * both ids. The indexes made in pollTables follow these ids, and the functions below look things
 * up through them on the state.
 */
import type {
  PollJson,
  PollQuestionJson,
  StoredAnswerJson,
  StoredPollJson,
} from '../../client/base/protocol/surveys';
import type { State } from '../kernel/state';
import type { Store } from '../kernel/store';

export interface PollRecord extends StoredPollJson {
  /** What `invite_ids` are the ids of. */
  invite_to: PollJson['type'];
  invite_ids: number[];
  watcher_ids: number[];
  /** Everybody has an archive of their own. */
  archiver_ids: number[];
}

export interface QuestionRecord extends PollQuestionJson {
  poll_id: number;
  position: number;
}

export interface AnswerRecord extends StoredAnswerJson {
  question_id: number;
  position: number;
}

/** What one person chose in one question. */
export interface VoteRecord {
  /**
   * Made by voteId from the question and the person.
   */
  id: string;
  /**
   * Repeats what the question already tells, so that votesByPoll finds all votes of a survey
   * without going through its questions.
   */
  poll_id: number;
  question_id: number;
  user_id: number;
  answer_ids: number[];
  time: number;
}

/**
 * Readonly reaches only the fields themselves: the type would still let somebody push into
 * invite_ids.
 */
export type Poll = Readonly<PollRecord>;
export type Question = Readonly<QuestionRecord>;
export type Answer = Readonly<AnswerRecord>;

export function pollTables(store: Store) {
  const polls = store.table<PollRecord>('polls');
  const pollQuestions = store.table<QuestionRecord>('poll_questions');
  const pollAnswers = store.table<AnswerRecord>('poll_answers');
  const pollVotes = store.table<VoteRecord>('poll_votes');
  return {
    polls,
    pollsByCompany: polls.index((poll) => poll.company_id),
    pollQuestions,
    questionsByPoll: pollQuestions.index((question) => question.poll_id),
    pollAnswers,
    answersByQuestion: pollAnswers.index((answer) => answer.question_id),
    pollVotes,
    votesByPoll: pollVotes.index((vote) => vote.poll_id),
    votesByQuestion: pollVotes.index((vote) => vote.question_id),
  };
}

/**
 * The id decides between equal positions, so the order stays the same from call to call.
 */
const byPosition = (a: Question | Answer, b: Question | Answer) => a.position - b.position || a.id - b.id;

/**
 * Question 7 and user 12 give "7/12", so a person has one key in each question.
 */
export const voteId = (questionId: number, userId: number): string => `${questionId}/${userId}`;

export const questionsOf = (state: State, poll: Poll): Question[] =>
  state.questionsByPoll.get(poll.id).sort(byPosition);

export const answersOf = (state: State, question: Question): Answer[] =>
  state.answersByQuestion.get(question.id).sort(byPosition);

export const voterIdsOf = (state: State, answer: Answer): number[] =>
  state.votesByQuestion
    .get(answer.question_id)
    .filter(({ answer_ids }) => answer_ids.includes(answer.id))
    .map(({ user_id }) => user_id);

/**
 * Somebody who answered three questions has three votes, but takes part once.
 */
export const participantIdsOf = (state: State, poll: Poll): number[] => [
  ...new Set(state.votesByPoll.get(poll.id).map(({ user_id }) => user_id)),
];

/**
 * Takes the votes and answers along, as they refer to the question by id. Votes left behind would
 * still be found through votesByPoll and count their authors as participants.
 */
export function deleteQuestion(state: State, { id }: Question): void {
  for (const vote of state.votesByQuestion.get(id)) state.pollVotes.delete(vote.id);
  for (const answer of state.answersByQuestion.get(id)) state.pollAnswers.delete(answer.id);
  state.pollQuestions.delete(id);
}
