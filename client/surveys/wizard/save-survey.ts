import { allPages } from '@api/page';
import { SurveyInviteType, type SurveyService } from '@api/surveys/survey.service';
import type { Chat } from '@core/models/chats/chat';
import type { Json } from '@core/models/reading';
import type { SurveyAnswer, SurveyQuestion } from '@core/models/surveys/survey';
import { ApiError } from '@core/request/api-error';
import { orGone, type SharedEdits } from '@kit/modal/shared-edits';
import type { Observable } from 'rxjs';
import { ask, loadSurvey } from '../load-survey';
import { attemptOf, contentOf, isFilled, type SurveyContent, withAttempts } from './survey-content';
import { SurveyForm } from './survey-form';

const INVITES_PAGE = 50;

/** Waits for all calls of a stage, also when one has failed: the ids that the others bring must not be lost. */
async function all(calls: Promise<unknown>[]): Promise<void> {
  for (const result of await Promise.allSettled(calls)) if (result.status === 'rejected') throw result.reason;
}

/** The form is that of a draft, but the survey is published and can no longer become what the form holds. */
export class AlreadyPublishedError extends Error {}

/**
 * Brings the form's edits to the server's survey, and publishes it last. Throws at the first stage that fails. What has been
 * created by then has its id in the form, so that the next attempt goes on with it. False if the user turns back to the form.
 */
export async function saveSurvey(
  service: SurveyService,
  form: SurveyForm,
  publish: boolean,
  edits: SharedEdits<SurveyContent>,
  read: (id: number) => Promise<SurveyForm>,
): Promise<boolean> {
  const { survey, details } = form;
  const stored = details.id ? await read(details.id).catch(throwOrGone) : null;
  if (stored?.isRunning && !form.isRunning) {
    // By an attempt whose answer was lost, or on another device.
    if (!publish || form.sentForPublishing !== form.fixedContent) throw new AlreadyPublishedError();
    await ask(service.edit(survey));
    return true;
  }

  let content = contentOf(form);
  if (stored) {
    const latest = contentOf(stored);
    const opened = form.opened ? withAttempts(form.opened, latest, form.attempts) : latest;
    // People and channels have the same ids, so lists of both kinds cannot be merged.
    const kinds = new Set([opened, latest, content].flatMap(({ inviteTo }) => inviteTo ?? []));
    const laid = await edits.layOver(
      { opened, latest, wanted: content },
      kinds.size > 1 ? [['inviteTo', 'inviteIds']] : [],
    );
    if (!laid) return false;
    content = laid.record;
    form.apply(content);
  }
  const { inviteTo, inviteIds } = content;
  const invite = () => ask(service.invite(details.id!, inviteTo ?? form.activeInvitingTab, inviteIds));
  if (form.isRunning) {
    if (inviteIds.length) await invite();
    await ask(service.edit(survey));
    return true;
  }

  if (stored) await ask(service.edit(survey));
  else details.id = Number((await ask(service.create(survey))).id);
  const questions = form.questions.filter(isFilled);
  if (stored) await dropRemoved(service, stored.questions, questions);
  await all(questions.map((question, position) => saveQuestion(service, form, question, position)));
  if (inviteIds.length || stored?.details.membersCount) await invite();
  if (!publish) return true;
  form.sentForPublishing = form.fixedContent;
  await ask(service.publish(details.id!));
  return true;
}

const throwOrGone = (error: unknown): never => {
  throw orGone(error);
};

/** Deletes what the user removed. */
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
  { details, attempts }: SurveyForm,
  question: SurveyQuestion,
  position: number,
): Promise<void> {
  const create = async (part: SurveyQuestion | SurveyAnswer, answer$: Observable<Json | ApiError>) => {
    attempts.add(attemptOf(part));
    part.id = Number((await ask(answer$)).id);
  };
  if (question.id) await ask(service.editQuestion(question, position));
  else await create(question, service.createQuestion(details.id!, question, position));
  await all(
    question.answers.map(async (answer, place) => {
      if (answer.id) await ask(service.editAnswer(answer, place));
      else await create(answer, service.createAnswer(question.id, answer, place));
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
  form.opened = contentOf(form);
  return form;
}

async function invitedChannelIds(service: SurveyService, surveyId: number): Promise<number[]> {
  const channels = await allPages((offset) =>
    service.listInvites(surveyId, SurveyInviteType.Channels, offset, INVITES_PAGE),
  );
  if (channels instanceof ApiError) throw channels;
  return channels.map(({ id }) => Number(id));
}
