/*
 * Tests the rules of the survey form and of a single answer option. The form's cases start from
 * one that passes each step and then break a single thing, so that the reported rule can be traced
 * to that change. The option's cases do the same with a set of valid fields.
 */
import { SurveyInviteType } from '@api/surveys/survey.service';
import { User } from '@core/models/people/user';
import { PollPrivacyType, SurveyAnswer, SurveyAnswerType } from '@core/models/surveys/survey';
import { describe, expect, it } from 'vitest';
import { verifyAnswerModel, type OptionFields } from './option-rules';
import { hasEdits } from './survey-content';
import { SurveyForm } from './survey-form';

/**
 * Months count from zero, so 4 is May. The time is local, like the day boundaries that the option
 * rules compute.
 */
const at = (hour: number) => new Date(2025, 4, 3, hour);

/**
 * Two questions with two answers each, the second question being a copy of the first. The first
 * one stays selected, which the cases below rely on when they change `question`.
 */
function completeForm(): SurveyForm {
  const form = new SurveyForm(SurveyInviteType.Users);
  form.details.name = 'Lunch';
  form.users = [new User()];
  const answers = [1, 2].map((id) => Object.assign(new SurveyAnswer(), { id }));
  Object.assign(form.question, { id: 7, name: 'Where?', answers });
  form.duplicateQuestion(0);
  return form;
}

describe('the survey form', () => {
  // Each row names the rule, the step that reports it, the index of the question concerned if
  // there is one, and the change that breaks it. In the 'noQuestion' row the first question lacks
  // an answer too, which shows that a missing name is reported first.
  it.each<[string, number, number | undefined, (form: SurveyForm) => unknown]>([
    ['noName', 1, undefined, ({ details }) => (details.name = '  ')],
    ['wrongTimeRange', 1, undefined, ({ details }) => (details.startTime = details.endTime = at(9))],
    ['wrongFormat', 1, undefined, (form) => (form.schedulingToggled = true)],
    ['isOver', 1, undefined, ({ details }) => (details.endTime = at(9))],
    ['noQuestion', 2, 1, ({ questions }) => [questions[0].answers.pop(), (questions[1].name = '')]],
    ['noAnswer', 2, 1, ({ questions }) => questions[1].answers.pop()],
    ['wrongAnswerLimit', 2, 0, ({ question }) => (question.answerLimit = 'two')],
    ['noInvite', 3, undefined, (form) => (form.activeInvitingTab = SurveyInviteType.Channels)],
  ])('stops at %s, but only beyond step %i', (rule, step, question, spoil) => {
    const form = completeForm();
    spoil(form);
    // Only the steps before the given one are checked: a missing name belongs to step 1, so
    // checking up to 1 passes and checking up to 5 reports it.
    expect(form.verifySurveyModel(step)).toBeUndefined();
    expect(form.verifySurveyModel(5)).toEqual({ step, question, message: expect.stringContaining(rule) });
    // A draft may be unfinished, so these four rules are waived for it. The others concern wrong
    // input or a missing name and still refuse it.
    const isIncomplete = ['isOver', 'noQuestion', 'noAnswer', 'noInvite'].includes(rule);
    expect(!form.verifySurveyModel(5, true), 'as a draft').toBe(isIncomplete);
  });

  it.each<[boolean, (form: SurveyForm) => unknown]>([
    [false, () => null],
    [true, ({ details }) => (details.description = 'At noon')],
    [true, ({ question }) => (question.name = 'Where?')],
    [true, (form) => form.onSchedulingToggledChange(true)],
    [true, (form) => (form.users = [new User()])],
  ])('asks before a new survey is closed: %s, after %s', (asks, edit) => {
    // Starts from an untouched form, not the complete one, as that would count as edited already.
    const form = new SurveyForm(SurveyInviteType.Users);
    edit(form);
    expect(hasEdits(form)).toBe(asks);
  });

  it('saves a copy, and a question of another kind, as new ones', () => {
    const form = completeForm();
    form.setQuestionType(SurveyAnswerType.Date);
    // The question whose type changed loses its answers, while the copy keeps two without their
    // ids. Both questions have the id 0 instead of 7.
    expect(form.questions.map(({ id, answers }) => [id, answers.map((answer) => answer.id)])).toEqual([
      [0, []],
      [0, [null, null]],
    ]);
  });

  it('no longer hides the results of a survey that is made open', () => {
    const form = completeForm();
    form.details.hiddenResults = true;
    form.setPrivacy(PollPrivacyType.Open);
    expect(form.details.hiddenResults).toBe(false);
  });
});

describe('an option', () => {
  // The defaults form a valid option from 10 to 11, so a row states just the field that it spoils.
  const verify = (fields: Partial<OptionFields>) =>
    verifyAnswerModel(SurveyAnswerType.Date, {
      text: '',
      allDay: false,
      start: at(10),
      end: at(11),
      limit: '',
      ...fields,
    });

  it.each<[Partial<OptionFields>, string]>([
    [{ start: null }, 'noStartTime'],
    [{ end: at(9) }, 'wrongTimeRange'],
    [{ end: null, allDay: true }, 'wrongTimeRange'],
    ...['0', '-1', '1.5', 'few', ' 3'].map((limit): [Partial<OptionFields>, string] => [
      { limit },
      'wrongAnswerLimit',
    ]),
  ])('refuses %j', (fields, rule) => expect(verify(fields)).toContain(rule));

  // The end is given as midnight, before the start at 10. It passes because both are widened to
  // whole days before they are compared.
  it('lasts from the beginning of its first day to the end of its last when it is all-day', () => {
    expect(verify({ allDay: true, end: at(0), limit: '12' })).toMatchObject({
      startTime: at(0),
      endTime: new Date(2025, 4, 3, 23, 59, 59, 999),
      answerLimit: 12,
    });
  });
});
