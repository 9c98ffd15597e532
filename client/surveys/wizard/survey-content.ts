/*
 * Reduces a form to the plain record that is compared and merged when several devices edit one
 * survey. contentOf takes it when a form opens and again before a save; saveSurvey merges it with
 * the stored one and writes the result back through form.apply. hasEdits compares two such records
 * as text, and withAttempts first adds to the opened one what this form created itself.
 */
import type { SurveyInviteType } from '@api/surveys/survey.service';
import type { PollPrivacyType, SurveyAnswer, SurveyQuestion } from '@core/models/surveys/survey';
import { SurveyForm } from './survey-form';

/**
 * form.apply rebuilds answers from these fields alone, so after a merge a field missing here has
 * the default of a new SurveyAnswer.
 */
type AnswerContent = Pick<
  SurveyAnswer,
  'id' | 'type' | 'answerText' | 'allday' | 'startTime' | 'endTime' | 'answerLimit'
>;
type QuestionContent = Pick<SurveyQuestion, 'id' | 'type' | 'name' | 'answerLimit'> & {
  answers: AnswerContent[];
};

/** What several devices may edit of one survey. */
export interface SurveyContent {
  name: string;
  description: string;
  privacyType: PollPrivacyType;
  startTime: Date | null;
  endTime: Date | null;
  questions: QuestionContent[];
  /** None while nobody is invited. */
  inviteTo: SurveyInviteType | null;
  inviteIds: number[];
}

export const isFilled = ({ name, answers }: SurveyQuestion): boolean => !!name || answers.length > 0;

/**
 * Only the choice of the active tab is included. The lists are new but the dates are shared with
 * the form, so a date must be replaced there, not changed in place.
 */
export function contentOf({ details, questions, invited, activeInvitingTab }: SurveyForm): SurveyContent {
  const { name, description, privacyType, startTime, endTime } = details;
  return {
    ...{ name, description, privacyType, startTime, endTime },
    questions: questions.filter(isFilled).map(({ id, type, name: text, answerLimit, answers }) => ({
      ...{ id, type, name: text, answerLimit },
      answers: answers.map((answer) => ({
        ...{ id: answer.id, type: answer.type, answerText: answer.answerText, allday: answer.allday },
        ...{ startTime: answer.startTime, endTime: answer.endTime, answerLimit: answer.answerLimit },
      })),
    })),
    inviteTo: invited.length ? activeInvitingTab : null,
    inviteIds: invited.map(({ id }) => id),
  };
}

/** Whether closing the form loses anything. */
export const hasEdits = (form: SurveyForm): boolean =>
  JSON.stringify(contentOf(form)) !==
  JSON.stringify(form.opened ?? contentOf(new SurveyForm(form.activeInvitingTab)));

/** By this a part is known again that was created without its id ever arriving here. */
export const attemptOf = (part: SurveyQuestion | SurveyAnswer | QuestionContent | AnswerContent): string =>
  'answerText' in part
    ? JSON.stringify([part.answerText, part.startTime, part.endTime])
    : JSON.stringify([part.type, part.name]);

/** The survey with which the form opened, and what the form itself has made of it since. */
export function withAttempts(
  opened: SurveyContent,
  latest: SurveyContent,
  attempts: ReadonlySet<string>,
): SurveyContent {
  // A part of latest that this form tried to create joins the opened ones, say question 9 whose id
  // never arrived; otherwise it would pass for another device's addition.
  const add = <P extends QuestionContent | AnswerContent>(former: readonly P[], parts: readonly P[]): P[] => [
    ...former,
    ...parts.filter((part) => attempts.has(attemptOf(part)) && !former.some(({ id }) => id === part.id)),
  ];
  const questions = opened.questions.map((question) => {
    // A question deleted elsewhere has no latest answers, so it keeps those it opened with.
    const answers = latest.questions.find(({ id }) => id === question.id)?.answers ?? [];
    return { ...question, answers: add(question.answers, answers) };
  });
  return { ...opened, questions: add(questions, latest.questions) };
}
