/*
 * Checks whom saveSurvey invites when a form opened with people 1 and 2, but the stored draft has
 * since been switched to channel 7. If the people are unchanged here, the stored channel wins
 * without a question. If person 5 was added, the two choices conflict, so the user is asked once
 * and the people are invited as people.
 */
import { SurveyInviteType, type SurveyService } from '@api/surveys/survey.service';
import type { Chat } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import { Survey, SurveyDetails } from '@core/models/surveys/survey';
import { SharedEdits } from '@kit/modal/shared-edits';
import { of } from 'rxjs';
import { expect, it } from 'vitest';
import { saveSurvey } from './save-survey';
import { contentOf } from './survey-content';
import { SurveyForm } from './survey-form';

const { Users, Channels } = SurveyInviteType;

/** A draft to which these are invited. */
function draft(kind: SurveyInviteType, ...ids: number[]): SurveyForm {
  const details = Object.assign(new SurveyDetails(), { id: 1 });
  const form = new SurveyForm(kind, Object.assign(new Survey(), { details }));
  form.survey.questions = [];
  const invited = ids.map((id) => ({ id }));
  if (kind === Users) form.users = invited as User[];
  else form.channels = invited as Chat[];
  // Taken before the test changes the people, so [1, 2, 5] later counts as an edit while [1, 2]
  // does not.
  form.opened = contentOf(form);
  return form;
}

it.each([
  ['invites the channel that another device chose in place of people', [1, 2], [Channels, [7]], []],
  [
    'never takes a person who was added for a channel',
    [1, 2, 5],
    [Users, [1, 2, 5]],
    [['inviteTo', 'inviteIds']],
  ],
])('%s', async (_, ids, expected, questions) => {
  const invited: unknown[] = [];
  const service = {
    edit: () => of(true),
    invite: (_id: number, ...to: unknown[]) => (invited.push(to), of(true)),
  } as unknown as SurveyService;
  const asked: unknown[] = [];
  // push returns the new length, at least 1, so each question is recorded and answered with yes,
  // which keeps this form's choice.
  const edits = new SharedEdits<ReturnType<typeof contentOf>>(async (fields) => !!asked.push(fields));
  const form = draft(Users, 1, 2);
  form.users = ids.map((id) => ({ id }) as User);
  await saveSurvey(service, form, false, edits, () => Promise.resolve(draft(Channels, 7)));
  expect([invited, asked]).toEqual([[expected], questions]);
});
