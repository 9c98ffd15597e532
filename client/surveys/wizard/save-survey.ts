import { SurveyInviteType, type SurveyService } from '@api/surveys/survey.service';
import type { Chat } from '@core/models/chats/chat';
import type { SurveyQuestion } from '@core/models/surveys/survey';
import type { ApiError } from '@core/request/api-error';
import type { Observable } from 'rxjs';
import { ask, loadSurvey } from '../load-survey';
import { SurveyForm } from './survey-form';

const INVITES_PAGE = 50;

/** Waits for all calls of a stage, also when one has failed: the ids that the others bring must not be lost. */
async function all(calls: Promise<unknown>[]): Promise<void> {
  for (const result of await Promise.allSettled(calls)) if (result.status === 'rejected') throw result.reason;
}

/** The form is that of a draft, but the survey is published and can no longer become what the form holds. */
export class AlreadyPublishedError extends Error {}

/**
 * Makes the server's survey equal to the form, and publishes it last. Throws at the first stage that fails.
 * What has been created by then has its id in the form, so that the next attempt goes on with it.
 */
export async function saveSurvey(service: SurveyService, form: SurveyForm, publish: boolean): Promise<void> {
  const { survey, details } = form;
  const invite = () =>
    ask(
      service.invite(
        details.id!,
        form.activeInvitingTab,
        form.invited.map(({ id }) => id),
      ),
    );

  if (form.isRunning) {
    if (form.invited.length) await invite();
    await ask(service.edit(survey));
    return;
  }

  const stored = details.id ? await loadSurvey(service, details.id) : null;
  if (stored?.details.publishedAt) {
    // By an attempt whose answer was lost, or on another device.
    if (!publish || form.sentForPublishing !== form.fixedContent) throw new AlreadyPublishedError();
    await ask(service.edit(survey));
    return;
  }

  if (stored) await ask(service.edit(survey));
  else details.id = Number((await ask(service.create(survey))).id);

  const questions = form.questions.filter(({ name, answers }) => name || answers.length);
  if (stored) await dropRemoved(service, stored.questions, questions);
  await all(questions.map((question, position) => saveQuestion(service, details.id!, question, position)));
  if (form.invited.length || stored?.details.membersCount) await invite();
  if (!publish) return;
  form.sentForPublishing = form.fixedContent;
  await ask(service.publish(details.id!));
}

/** Deletes what the user removed, and what was created without its id ever arriving here. */
function dropRemoved(
  service: SurveyService,
  stored: SurveyQuestion[],
  kept: SurveyQuestion[],
): Promise<void> {
  return all(
    stored.flatMap((question) => {
      const answers = kept.find(({ id }) => id === question.id)?.answers;
      if (!answers) return [ask(service.deleteQuestion(question))];
      return question.answers
        .filter((answer) => !answers.some(({ id }) => id === answer.id))
        .map((answer) => ask(service.deleteAnswer(answer)));
    }),
  );
}

async function saveQuestion(
  service: SurveyService,
  surveyId: number,
  question: SurveyQuestion,
  position: number,
): Promise<void> {
  if (question.id) await ask(service.editQuestion(question, position));
  else question.id = Number((await ask(service.createQuestion(surveyId, question, position))).id);
  await all(
    question.answers.map(async (answer, place) => {
      if (answer.id) await ask(service.editAnswer(answer, place));
      else answer.id = Number((await ask(service.createAnswer(question.id, answer, place))).id);
    }),
  );
}

/** The form of a stored survey. It exists only with all its invitations, so that no save can drop or mistake them. */
export async function loadSurveyForm(
  service: SurveyService,
  id: number,
  writableChannels$: Observable<Chat[] | ApiError>,
): Promise<SurveyForm> {
  const survey = await loadSurvey(service, id);
  const isForChannels = survey.details.type === SurveyInviteType.Channels;
  const form = new SurveyForm(isForChannels ? SurveyInviteType.Channels : SurveyInviteType.Users, survey);
  if (isForChannels) {
    const ids = await invitedChannelIds(service, id);
    const channels = (await ask(writableChannels$)).filter((channel) => ids.includes(channel.id));
    if (form.isRunning) form.alreadyInvitedChannels = channels;
    else form.channels = channels;
  } else if (!form.isRunning) form.users = survey.details.invitedUsers;
  return form;
}

async function invitedChannelIds(service: SurveyService, surveyId: number): Promise<number[]> {
  const ids: number[] = [];
  for (;;) {
    const page = await ask(
      service.listInvites(surveyId, SurveyInviteType.Channels, ids.length, INVITES_PAGE),
    );
    ids.push(...page.map(({ id }) => Number(id)));
    if (page.length !== INVITES_PAGE) return ids;
  }
}
