/*
 * Checks the survey service in three parts. A table compares the requests with the form fields
 * expected, built from a few shared fixtures. The tests of the survey list then follow `surveys$`
 * through listings, pushed edits, archiving and a lost connection. The last test feeds the export
 * with files of two types. All of them use the same `providers`, in which a plain subject takes
 * the place of the push events.
 */
import { HttpClient } from '@angular/common/http';
import {
  PollPrivacyType,
  Survey,
  SurveyAnswer,
  SurveyAnswerType,
  SurveyQuestion,
} from '@core/models/surveys/survey';
import { ApiError } from '@core/request/api-error';
import { Subject, firstValueFrom, of, skip } from 'rxjs';
import { PollEdits } from './poll-edits';
import { SurveyInviteType, SurveyListConstraint, SurveyService } from './survey.service';
import { ApiHarness, testCalls } from '../testing/api-harness';

/**
 * The id is set here and again on `details`, because `edit` takes `poll_id` from the details.
 */
const survey = Object.assign(new Survey(), { id: 8 });
Object.assign(survey.details, {
  id: 8,
  name: 'Lunch',
  description: 'When?',
  privacyType: PollPrivacyType.Hidden,
  startTime: new Date(100_000),
});
/**
 * `hidden_results` is not set on the fixture; it follows from the privacy type `Hidden`. The start
 * of 100,000 ms is sent as 100 seconds, and with no end time set no `end_time` is expected.
 */
const header = {
  name: 'Lunch',
  description: 'When?',
  hidden_results: 'true',
  privacy_type: 'hidden',
  start_time: '100',
};
/**
 * No answer limit is given, so the `'1'` expected by `createQuestion` is the model's own default.
 */
const question = Object.assign(new SurveyQuestion(), { id: 5, name: 'Day', type: SurveyAnswerType.Date });
/**
 * The end lies at 300,700 ms to show that part of a second is dropped: `end_time` is 300, not 301.
 */
const answer = Object.assign(new SurveyAnswer(), {
  id: 6,
  type: SurveyAnswerType.Date,
  allday: true,
  startTime: new Date(200_000),
  endTime: new Date(300_700),
  answerLimit: 2,
});
/**
 * Shared by creating and editing an answer. `position` is the argument of the call, not a member
 * of the answer.
 */
const option = {
  allday: 'true',
  start_time: '200',
  end_time: '300',
  answer_text: '',
  answer_limit: '2',
  position: '1',
};
const company = { company_id: '3' };

/**
 * One subject serves the whole file; a service listens to it only after its first listing has been
 * answered.
 */
const edits = new Subject<{ poll: Survey }>();
const providers = [SurveyService, { provide: PollEdits, useValue: { pollEdited$: edits } }];

// `editQuestion` works on a clone, so the null limit does not reach the fixture that other rows
// use; with null, `answer_limit` is left out of the form. `listInvites` without a type asks for
// channels.
testCalls(
  SurveyService,
  {
    create: [(s) => s.create(survey), '/poll/create', { ...company, ...header }],
    edit: [(s) => s.edit(survey), '/poll/edit', { ...company, poll_id: '8', ...header }],
    details: [(s) => s.details(8), '/poll/details', { poll_id: '8', ...company }],
    delete: [(s) => s.delete(8), '/poll/delete', { poll_id: '8' }],
    createQuestion: [
      (s) => s.createQuestion(8, question, 0),
      '/poll/create_question',
      { ...company, poll_id: '8', name: 'Day', type: 'date', answer_limit: '1', position: '0' },
    ],
    editQuestion: [
      (s) => s.editQuestion(Object.assign(SurveyQuestion.clone(question), { answerLimit: null }), 0),
      '/poll/edit_question',
      { ...company, question_id: '5', name: 'Day', position: '0' },
    ],
    deleteQuestion: [
      (s) => s.deleteQuestion(question),
      '/poll/delete_question',
      { ...company, question_id: '5' },
    ],
    createAnswer: [
      (s) => s.createAnswer(5, answer, 1),
      '/poll/create_answer',
      { ...company, question_id: '5', type: 'date', ...option },
    ],
    editAnswer: [
      (s) => s.editAnswer(answer, 1),
      '/poll/edit_answer',
      { ...company, answer_id: '6', ...option },
    ],
    deleteAnswer: [(s) => s.deleteAnswer(answer), '/poll/delete_answer', { ...company, answer_id: '6' }],
    invite: [
      (s) => s.invite(8, SurveyInviteType.Users, [1, 2]),
      '/poll/invite',
      { ...company, poll_id: '8', invite_to: 'users', invite_ids: '[1,2]' },
    ],
    publish: [(s) => s.publish(8), '/poll/publish', { poll_id: '8' }],
    archive: [(s) => s.archive(8, true), '/poll/archive', { poll_id: '8', archive: 'true' }],
    watch: [(s) => s.watch(8, false), '/poll/watch', { poll_id: '8', watch: 'false' }],
    listAnswers: [(s) => s.listAnswers(5), '/poll/list_answers', { question_id: '5' }],
    listInvites: [
      (s) => s.listInvites(8, null, 0, 50),
      '/poll/list_invites',
      { poll_id: '8', type: 'channels', offset: '0', limit: '50' },
    ],
    listInvitedUsers: [(s) => s.listInvitedUsers(8), '/poll/list_invited_users', { poll_id: '8' }],
    listParticipants: [(s) => s.listParticipants(8), '/poll/list_participants', { poll_id: '8' }],
    storeUserAnswer: [
      (s) => s.storeUserAnswer(5, [6, 7]),
      '/poll/store_user_answers',
      { question_id: '5', answer_ids: '[6,7]' },
    ],
    export: [(s) => s.export(8), '/poll/export', { poll_id: '8' }],
  },
  providers,
);

describe('the list of surveys', () => {
  const listed = async (service: SurveyService) => {
    // `surveys$` replays its current state on subscription, which `skip(1)` passes over. The
    // promise is made before `list` is called so that the answer cannot be missed.
    const answer = firstValueFrom(service.surveys$.pipe(skip(1)));
    service.list(SurveyListConstraint.createdByAndNotArchived);
    expect((await answer).constraint).toBe('created_by_and_not_archived');
  };
  const names = (service: SurveyService) =>
    service._surveysSource.value.surveys?.map(({ id, name }) => `${id} ${name}`);

  it('follows edits and the archive', async () => {
    const polls = [
      { id: 8, name: 'Lunch' },
      { id: 9, name: 'Trip' },
    ];
    // The two archive answers are used in turn: the first lacks `success` and so counts as a
    // failure, the second succeeds.
    const harness = new ApiHarness(providers)
      .answer('/poll/list', { polls })
      .answer('/poll/archive', {}, { success: 1 });
    const service = harness.inject(SurveyService);
    await listed(service);
    // Listing again must not add a second subscription to the edits, which the count of states
    // below would reveal.
    await listed(service);
    expect(harness.sent[0].form).toEqual({ constraint: 'created_by_and_not_archived', company_id: '3' });

    const states: unknown[] = [];
    service.surveys$.subscribe((state) => states.push(state));
    edits.next({ poll: new Survey().deserialize({ id: 8, name: 'Dinner' }) });
    // One state is the replay on subscribing, the other the edit. A doubled subscription would
    // make it three.
    expect(states).toHaveLength(2);
    expect(names(service)).toEqual(['8 Dinner', '9 Trip']);

    // Nobody subscribes to the result, yet the request must go out.
    service.archive(8, true);
    await vi.waitFor(() => expect(harness.sent.at(-1)?.form).toEqual({ poll_id: '8', archive: 'true' }));
    // Taking survey 9 out of the archive succeeds and removes it from the list. Survey 8 stays
    // because its own request failed.
    service.archive(9, false);
    await vi.waitFor(() => expect(names(service)).toEqual(['8 Dinner']));
  });

  it('is the one asked for last', async () => {
    const service = new ApiHarness(providers).answer('/poll/list', { polls: [] }).inject(SurveyService);
    // This first request is overtaken at once. Were its answer still delivered, `listed` would see
    // the wrong constraint.
    service.list(SurveyListConstraint.archivedOrOver);
    await listed(service);
  });

  it('says why it is empty', async () => {
    const harness = new ApiHarness(providers).disconnect('/poll/list');
    const service = harness.inject(SurveyService);
    await listed(service);
    // A failed listing gives an empty list with an error, which tells it apart from the null
    // before any listing.
    expect(service._surveysSource.value).toMatchObject({ surveys: [], error: expect.any(ApiError) });
  });
});

it.each([
  ['text/csv; charset=utf-8', true],
  ['application/json', false],
])('takes an export of type %s as a table: %s', async (type, isTable) => {
  // The content is the same in both cases, so the type alone decides.
  const file = new Blob(['a,b'], { type });
  const http = { provide: HttpClient, useValue: { post: () => of(file) } };
  const harness = new ApiHarness([...providers, http]);
  // Compares by identity: a CSV file is handed on as the same object, whereas anything else is
  // replaced by an `ApiError`.
  expect((await harness.result(harness.inject(SurveyService).export(8))) === file).toBe(isTable);
});
