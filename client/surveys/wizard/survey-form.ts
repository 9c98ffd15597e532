import { SurveyInviteType } from '@api/surveys/survey.service';
import { lastMinuteOfDay } from '@base/event-days';
import type { Chat } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import {
  type PollPrivacyType,
  Survey,
  SurveyAnswer,
  type SurveyAnswerType,
  type SurveyDetails,
  SurveyQuestion,
} from '@core/models/surveys/survey';
import dayjs from 'dayjs';
import type { SurveyContent } from './survey-content';

export interface Problem {
  /** Translation key. */
  message: string;
  /** Where it can be mended. */
  step: number;
  question?: number;
}

export const todaysSpan = (): [Date, Date] => [dayjs().startOf('day').toDate(), lastMinuteOfDay(dayjs())];

/** Everything that the wizard edits, and its rules. Saving writes the server's ids into it. */
export class SurveyForm {
  schedulingToggled: boolean;
  actualQuestion = 0;
  /** Each kind keeps its choice while the other is shown. Of a running survey these are the additions. */
  users: User[] = [];
  channels: Chat[] = [];
  alreadyInvitedChannels: Chat[] = [];
  /** `fixedContent` when publishing was last asked for, which may have worked although no answer has said so. */
  sentForPublishing: string | null = null;
  /** As it was when the form opened; none for a new survey. */
  opened?: SurveyContent;
  /** The questions and answers that were to be created, see `attemptOf`. */
  readonly attempts = new Set<string>();
  /** Published: only name, description and schedule can change, and people can be added. */
  readonly isRunning: boolean;

  constructor(
    public activeInvitingTab: SurveyInviteType,
    readonly survey = new Survey(),
  ) {
    const { startTime, endTime, status } = survey.details;
    this.schedulingToggled = !!(startTime ?? endTime);
    this.isRunning = status !== 'draft';
    if (!survey.questions.length) this.addQuestion();
  }

  get details(): SurveyDetails {
    return this.survey.details;
  }

  get questions(): SurveyQuestion[] {
    return this.survey.questions;
  }

  get question(): SurveyQuestion {
    return this.questions[this.actualQuestion];
  }

  get invited(): readonly (User | Chat)[] {
    return this.activeInvitingTab === SurveyInviteType.Users ? this.users : this.channels;
  }

  /** What publishing settles, as a text to compare. */
  get fixedContent(): string {
    const questions = this.questions.map(({ name, type, answerLimit, answers }) => [
      name,
      type,
      answerLimit,
      answers,
    ]);
    const inviteIds = this.invited.map(({ id }) => id);
    return JSON.stringify([this.details.privacyType, questions, this.activeInvitingTab, inviteIds]);
  }

  /** Takes what other devices have changed. Who is invited stays as it was chosen here. */
  apply({ name, description, privacyType, startTime, endTime, questions }: SurveyContent): void {
    Object.assign(this.details, { name, description, startTime, endTime });
    this.schedulingToggled = !!(startTime ?? endTime);
    this.setPrivacy(privacyType);
    this.survey.questions = questions.map(({ answers, ...question }) =>
      Object.assign(new SurveyQuestion(), {
        answers: answers.map((answer) => Object.assign(new SurveyAnswer(), answer)),
        ...question,
      }),
    );
    if (!questions.length) this.addQuestion();
    this.actualQuestion = Math.min(this.actualQuestion, this.questions.length - 1);
  }

  /** The first rule that stands in the way of a step. A draft may be incomplete, but not wrong. */
  verifySurveyModel(target: number, isDraft = false): Problem | undefined {
    const { name, startTime, endTime } = this.details;
    const rule = (step: number, key: string, fails: boolean, question?: number) =>
      fails && step < target
        ? { step, question, message: `dashboard.surveys.surveyCreate.verify.${key}` }
        : undefined;
    const questionRule = (key: string, fails: (question: SurveyQuestion) => boolean) =>
      rule(2, key, this.questions.some(fails), this.questions.findIndex(fails));
    return (
      rule(1, 'noName', !name.trim()) ??
      rule(1, 'wrongTimeRange', !!startTime && !!endTime && endTime <= startTime) ??
      rule(1, 'wrongFormat', this.schedulingToggled && !(startTime && endTime)) ??
      rule(1, 'isOver', !isDraft && !this.isRunning && !!endTime && endTime.getTime() <= Date.now()) ??
      questionRule('noQuestion', (question) => !isDraft && !question.name.trim()) ??
      questionRule('noAnswer', ({ answers }) => !isDraft && answers.length < 2) ??
      questionRule('wrongAnswerLimit', ({ answerLimit }) => answerLimit === '') ??
      rule(3, 'noInvite', !isDraft && !this.invited.length)
    );
  }

  setPrivacy(privacyType: PollPrivacyType): void {
    this.details.privacyType = privacyType;
    this.details.hiddenResults = this.details.privacyTypeToHiddenResults();
  }

  onSchedulingToggledChange(isOn: boolean): void {
    this.schedulingToggled = isOn;
    [this.details.startTime, this.details.endTime] = isOn ? todaysSpan() : [null, null];
  }

  addQuestion(): void {
    this.actualQuestion = this.questions.push(new SurveyQuestion()) - 1;
  }

  duplicateQuestion(index: number): void {
    const original = this.questions[index];
    const answers = original.answers.map((answer) =>
      Object.assign(SurveyAnswer.clone(answer), { id: null, created: null }),
    );
    this.questions.push(Object.assign(SurveyQuestion.clone(original), { id: 0, created: null, answers }));
  }

  deleteQuestion(index: number): void {
    this.actualQuestion = index === this.actualQuestion ? Math.max(0, index - 1) : 0;
    this.questions.splice(index, 1);
  }

  /** The server cannot change the kind of a question, so it becomes a new one. */
  setQuestionType(type: SurveyAnswerType): void {
    if (type !== this.question.type)
      Object.assign(this.question, { type, id: 0, created: null, answers: [] });
  }
}
