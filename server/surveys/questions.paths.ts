/*
 * Handles the questions and answers of a survey, and the votes on them. Everything that changes a
 * question or an answer goes through requireDraft, so the choices stand still once people can
 * vote. Reading needs only sight of the survey, while voting needs an invitation and a running
 * survey. The form helpers check and complete the fields before anything is stored.
 */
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
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { isInvited, isRunning, noSuchPoll, requireDraft, requirePoll } from './access';
import { tellPoll } from './events';
import { answersOf, deleteQuestion, voteId, voterIdsOf, type Question } from './tables';
import { requireTimes } from './times';
import { answerView } from './views';

const company_id = optional(integer);
const type = oneOf('text', 'date');
/**
 * On a question, answer_limit is how many answers one person may choose; on an answer, it is how
 * many people may choose it.
 */
const placeFields = { company_id, answer_limit: optional(integer), position: integer };
const questionFields = { ...placeFields, name: optional(text) };
const answerFields = {
  ...placeFields,
  answer_text: optional(text),
  allday: optional(boolean),
  start_time: optional(seconds),
  end_time: optional(seconds),
};

/**
 * A missing limit is stored as null and means no limit, so 0 is refused.
 */
function placeOf({ answer_limit, position }: Values<typeof placeFields>) {
  if ((answer_limit ?? 1) < 1) refuse('invalid_value', 'A limit is at least 1');
  return { answer_limit: answer_limit ?? null, position };
}

/**
 * A draft may hold a question without a name; publishing refuses it.
 */
const questionOf = (form: Values<typeof questionFields>) => ({ ...placeOf(form), name: form.name ?? '' });

function answerOf(question: Question, form: Values<typeof answerFields>) {
  const { answer_text = '', allday = false, start_time = null, end_time = null } = form;
  // A text answer needs more than blanks, a date answer needs a start.
  if (question.type === 'text' ? !answer_text.trim() : start_time === null)
    refuse('missing_values', 'The answer is empty');
  requireTimes(start_time, end_time);
  // A missing end passes, and so does an end equal to the start: unlike a survey, an answer may be
  // a single moment.
  if ((start_time ?? 0) > (end_time ?? Infinity)) refuse('invalid_value', 'This is no span of time');
  return { ...placeOf(form), answer_text, allday, start_time, end_time };
}

/**
 * The caller passes the rule to apply: requireDraft for changes, requirePoll for reading and
 * voting. An unknown question is refused like a survey one may not see.
 */
function find(call: Call, questionId: number, require: typeof requirePoll) {
  const question = call.state.pollQuestions.get(questionId) ?? noSuchPoll();
  return { question, poll: require(call, question.poll_id) };
}

/**
 * Climbs from the answer to its question and on to the survey, as only the survey knows its
 * creator and whether it is still a draft.
 */
function findDraftAnswer(call: Call, answerId: number) {
  const answer = call.state.pollAnswers.get(answerId) ?? noSuchPoll();
  return { answer, ...find(call, answer.question_id, requireDraft) };
}

path('/poll/create_question', { ...questionFields, poll_id: integer, type }, (call, form) => {
  const poll_id = requireDraft(call, form.poll_id).id;
  return {
    question: call.state.pollQuestions.add({
      ...questionOf(form),
      poll_id,
      type: form.type,
      created: unixNow(),
    }),
  };
});

path('/poll/edit_question', { ...questionFields, question_id: integer }, (call, form) => {
  const { question } = find(call, form.question_id, requireDraft);
  // A name or limit left out is reset, not kept. The type cannot be edited, so existing answers
  // still fit their question.
  return { question: call.state.pollQuestions.update(question, questionOf(form)) };
});

path('/poll/delete_question', { company_id, question_id: integer }, (call, form) => {
  deleteQuestion(call.state, find(call, form.question_id, requireDraft).question);
  return { success: true };
});

path('/poll/create_answer', { ...answerFields, question_id: integer, type }, (call, form) => {
  const { poll, question } = find(call, form.question_id, requireDraft);
  if (form.type !== question.type) refuse('invalid_value', 'An answer is of the kind of its question');
  const answer = call.state.pollAnswers.add({
    ...answerOf(question, form),
    question_id: question.id,
    created: unixNow(),
  });
  return { answer: answerView(call, poll, question, answer) };
});

path('/poll/edit_answer', { ...answerFields, answer_id: integer }, (call, form) => {
  const { poll, question, answer } = findDraftAnswer(call, form.answer_id);
  // The form has no type here; the stored question decides whether a text or a start is required.
  call.state.pollAnswers.update(answer, answerOf(question, form));
  return { answer: answerView(call, poll, question, answer) };
});

path('/poll/delete_answer', { company_id, answer_id: integer }, (call, form) => ({
  success: call.state.pollAnswers.delete(findDraftAnswer(call, form.answer_id).answer.id),
}));

path('/poll/list_answers', { question_id: integer }, (call, form) => {
  const { poll, question } = find(call, form.question_id, requirePoll);
  return {
    answers: answersOf(call.state, question).map((answer) => answerView(call, poll, question, answer)),
  };
});

/** What a person sends takes the place of what they chose in this question before. */
path('/poll/store_user_answers', { question_id: integer, answer_ids: jsonIntegers }, (call, form) => {
  const { state, user } = call;
  const { poll, question } = find(call, form.question_id, requirePoll);
  // Seeing is not enough: a creator who is not among the invitees may read the survey but not
  // vote.
  if (!isInvited(call, poll)) refuse('no_permission', 'You are not invited to this survey');
  if (!isRunning(poll)) refuse('request_denied', 'The survey is not running');
  // Sorted so that the comparison below ignores the order in which the client sent the ids.
  const answer_ids = form.answer_ids.toSorted((a, b) => a - b);
  if (answer_ids.length > (question.answer_limit ?? Infinity))
    refuse('request_denied', 'These are too many answers');
  // All ids are checked before anything is stored, so a refusal leaves the earlier vote as it was.
  for (const id of answer_ids) {
    const answer = state.pollAnswers.get(id);
    if (answer?.question_id !== question.id) refuse('invalid_value', 'The question has no such answer');
    // The user's own vote does not count against them. With a limit of 3 and two others, they can
    // keep this answer while changing another; with three others, it is full.
    const others = voterIdsOf(state, answer).filter((voterId) => voterId !== user.id);
    if (others.length >= (answer.answer_limit ?? Infinity))
      refuse('request_denied', `the answer_limit for the answer with id ${id} is reached`);
  }
  const id = voteId(question.id, user.id);
  // Sending 7 and 4 when 4 and 7 are stored changes nothing, so the time of the vote stays and
  // nobody is notified. The same goes for an empty list without an earlier vote.
  if (answer_ids.join() !== (state.pollVotes.get(id)?.answer_ids ?? []).join()) {
    const vote = {
      id,
      poll_id: poll.id,
      question_id: question.id,
      user_id: user.id,
      answer_ids,
      time: unixNow(),
    };
    // An empty list withdraws the vote. The row is deleted, so no vote without a choice remains.
    if (answer_ids.length) state.pollVotes.put(vote);
    else state.pollVotes.delete(id);
    // On the user's own screens, the survey and its invitation no longer wait for them.
    tellPoll(call, poll, [...poll.watcher_ids, user.id], 'answer_stored', 'poll_answered');
  }
  return { success: true, user_answers: answer_ids.map((answer_id) => ({ answer_id })) };
});
