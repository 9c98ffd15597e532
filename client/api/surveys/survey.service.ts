/*
 * Sends the survey requests and keeps the state of the survey list. Most methods build form
 * fields, pass them to `call` with a reader for the answer and leave it to the caller to
 * subscribe; `list` and `archive` subscribe themselves. `list` puts its answer into
 * `_surveysSource`, from which `surveys$` is fed, and the first answer also starts the
 * subscription to pushed edits. Edits and successful archiving then change that same state through
 * `changeList`, without asking the server again.
 */
import { SurveyInviteType, type SurveyListConstraint } from '@base/protocol/states';
import { Injectable, inject } from '@angular/core';
import { listOf, listOfValues, model, type Json } from '@core/models/reading';
import { Survey, SurveyAnswer, SurveyDetails, type SurveyQuestion } from '@core/models/surveys/survey';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService, RetryStrategy } from '@core/request/base-api.service';
import { json } from '@core/request/form';
import { BehaviorSubject, Subject, map, shareReplay, tap, type Observable, type Subscription } from 'rxjs';
import { PollEdits } from './poll-edits';
import { done, holds, success } from '../success';
export { SurveyInviteType, SurveyListConstraint } from '@base/protocol/states';

/** Both null before the first listing. */
export interface SurveyListState {
  constraint: SurveyListConstraint | null;
  /**
   * An empty list can also mean that the listing failed; `error` tells the two apart.
   */
  surveys: SurveyDetails[] | null;
  /** why the last listing gave none */
  error?: ApiError;
}

/** Surveys, and the list that the surveys page shows. The surveys area provides it. */
@Injectable()
export class SurveyService extends BaseApiService {
  /**
   * Only the abstract class is known here, so whoever provides this service must see to it that
   * `PollEdits` is provided too.
   */
  private readonly objectChangeSocketService = inject(PollEdits);

  /**
   * Holds the latest state, so a page that subscribes late still gets the current list. Changes go
   * in as new state objects through `next`; altering the value in place would tell no subscriber.
   */
  readonly _surveysSource = new BehaviorSubject<SurveyListState>({ constraint: null, surveys: null });
  readonly surveys$ = this._surveysSource.asObservable();
  /** true asks the surveys page to list its first tab again. */
  readonly loadSurveysListSubject = new Subject<boolean>();
  /** A survey to show, or null to close it; so, too, the next two. */
  readonly showSurveyDetails$ = new Subject<number | null>();
  readonly showSurveyResults$ = new Subject<number | null>();
  readonly showSurveyCreate$ = new Subject<{ id: number | null; showCreationModel: true | null }>();

  /**
   * The latest list request, kept so that the next one can cancel it.
   */
  private listing?: Subscription;
  /**
   * Set once, on the first answer to a listing, and reused by later ones.
   */
  private edits?: Subscription;

  /** The new survey as the server sends it. */
  create({ details }: Survey): Observable<Json | ApiError> {
    return this.call('/poll/create', { ...this.company(), ...headerFields(details) }, (p) =>
      required(p.poll),
    );
  }

  edit({ details }: Survey): Observable<true | ApiError> {
    // The id comes from the details, not from the survey around them, so both need to be filled
    // in.
    const fields = { ...this.company(), poll_id: details.id, ...headerFields(details) };
    // `done` accepts an answer without a payload and fails only on an explicit `success: false`.
    // `success`, used for deleting, would reject an empty answer.
    return this.call('/poll/edit', fields, done, { emptyPayload: true });
  }

  details(surveyId: number): Observable<Survey | ApiError> {
    const fields = { poll_id: surveyId, ...this.company() };
    return this.call('/poll/details', fields, (p) => required(model(Survey, p.poll)));
  }

  delete(surveyId: number): Observable<true | ApiError> {
    return this.call('/poll/delete', { poll_id: surveyId }, success);
  }

  createQuestion(surveyId: number, question: SurveyQuestion, position: number): Observable<Json | ApiError> {
    const { name, type, answerLimit } = question;
    // A limit of 0 or undefined becomes null, and a null field is not sent.
    const fields = { poll_id: surveyId, name, type, answer_limit: answerLimit || null, position };
    return this.call('/poll/create_question', { ...this.company(), ...fields }, (p) => required(p.question));
  }

  editQuestion({ id, name, answerLimit }: SurveyQuestion, position: number): Observable<Json | ApiError> {
    // The type of a question is given only when it is created, so an edit does not send it.
    const fields = { question_id: id, name, answer_limit: answerLimit || null, position };
    return this.call('/poll/edit_question', { ...this.company(), ...fields }, (p) => required(p.question));
  }

  deleteQuestion({ id }: SurveyQuestion): Observable<true | ApiError> {
    return this.call('/poll/delete_question', { ...this.company(), question_id: id }, success);
  }

  createAnswer(questionId: number, answer: SurveyAnswer, position: number): Observable<Json | ApiError> {
    // As with questions, the type is sent on creation and not by `editAnswer`.
    const fields = { question_id: questionId, type: answer.type, ...answerFields(answer), position };
    return this.call('/poll/create_answer', { ...this.company(), ...fields }, (p) => required(p.answer));
  }

  editAnswer(answer: SurveyAnswer, position: number): Observable<Json | ApiError> {
    const fields = { answer_id: answer.id, ...answerFields(answer), position };
    return this.call('/poll/edit_answer', { ...this.company(), ...fields }, (p) => required(p.answer));
  }

  deleteAnswer({ id }: SurveyAnswer): Observable<true | ApiError> {
    return this.call('/poll/delete_answer', { ...this.company(), answer_id: id }, success);
  }

  invite(surveyId: number, inviteTo: SurveyInviteType, ids: readonly number[]): Observable<true | ApiError> {
    // The ids go out as one JSON text, for example `'[1,2]'`, and their meaning depends on
    // `invite_to`.
    const fields = { ...this.company(), poll_id: surveyId, invite_to: inviteTo, invite_ids: json(ids) };
    return this.call('/poll/invite', fields, done, { emptyPayload: true });
  }

  publish(surveyId: number): Observable<true | ApiError> {
    return this.call('/poll/publish', { poll_id: surveyId }, success);
  }

  /** Sends at once, also unsubscribed; whether in or out of the archive, the survey leaves the list shown. */
  archive(surveyId: number, archive: boolean): Observable<true | ApiError> {
    // On an `ApiError` the list stays as it is, so a survey disappears only once the server has
    // confirmed.
    const leaveList = (result: true | ApiError) => {
      if (result === true) this.removeFromList(surveyId);
    };
    // `shareReplay(1)` lets the subscription below and those of callers share one request, and
    // gives the result to a caller that subscribes after the answer came. Without it a subscribing
    // caller would send the change a second time and run `leaveList` again.
    const result$ = this.call('/poll/archive', { poll_id: surveyId, archive }, success).pipe(
      tap(leaveList),
      shareReplay(1),
    );
    // This subscription is what sends the request when the caller ignores the result.
    result$.subscribe();
    return result$;
  }

  watch(surveyId: number, watch: boolean): Observable<true | ApiError> {
    return this.call('/poll/watch', { poll_id: surveyId, watch }, success);
  }

  /** Sends at once; the answer arrives on `surveys$`, unless another list is asked for before it comes. */
  list(constraint: SurveyListConstraint, companyId = this.session.company?.id): void {
    const fields = { constraint, company_id: companyId };
    // Cancelling comes first: a slow answer to an earlier constraint could otherwise arrive last
    // and replace the list now wanted.
    this.listing?.unsubscribe();
    this.listing = this.call('/poll/list', fields, (p) => listOf(SurveyDetails, p.polls)).subscribe(
      (surveys) => {
        // A failure is published as well, with an empty list, so that the page stops waiting and
        // can show the reason.
        this._surveysSource.next(
          surveys instanceof ApiError ? { constraint, surveys: [], error: surveys } : { constraint, surveys },
        );
        // `??=` keeps it to one subscription however often the list is loaded; otherwise one edit
        // would be applied and published several times. The event carries a whole `Survey`, while
        // the list holds only its details.
        this.edits ??= this.objectChangeSocketService.pollEdited$.subscribe(({ poll }) =>
          this.onPollEdited(poll.details),
        );
      },
    );
  }

  listAnswers(questionId: number): Observable<SurveyAnswer[] | ApiError> {
    const read = (p: Json) => listOf(SurveyAnswer, required(p.answers));
    return this.call('/poll/list_answers', { question_id: questionId }, read);
  }

  listInvites(
    surveyId: number,
    type: SurveyInviteType | null,
    offset: number,
    limit: number,
  ): Observable<Json[] | ApiError> {
    // Null stands for channels, so the request names a type in either case.
    const fields = { poll_id: surveyId, type: type ?? SurveyInviteType.Channels, offset, limit };
    return this.call('/poll/list_invites', fields, (p) => required<Json[]>(p.invites));
  }

  listInvitedUsers(surveyId: number): Observable<Json[] | ApiError> {
    return this.call('/poll/list_invited_users', { poll_id: surveyId }, (p) =>
      listOfValues<Json>(p.invited_users),
    );
  }

  listParticipants(surveyId: number): Observable<Json[] | ApiError> {
    return this.call('/poll/list_participants', { poll_id: surveyId }, (p) =>
      listOfValues<Json>(p.participants),
    );
  }

  /** Refused with "request_denied" when an answer has filled up meanwhile. */
  storeUserAnswer(questionId: number, answerIds: readonly number[]): Observable<Json | ApiError> {
    // All chosen answers of the question go out together, `[6, 7]` as `'[6,7]'`.
    const fields = { question_id: questionId, answer_ids: json(answerIds) };
    // `holds` returns true or throws, so `&&` reaches the list of answers only if the server
    // reported success.
    return this.call(
      '/poll/store_user_answers',
      fields,
      (p) => holds(p.success) && listOfValues<Json>(p.user_answers),
    );
  }

  /** The results as a CSV file. */
  export(surveyId: number): Observable<Blob | ApiError> {
    const { clientSecret, deviceId, baseUrl } = this.session;
    // This request goes through `doRawRequest` instead of `call`, and the client key and device id
    // are put into the form here.
    const form = { client_key: clientSecret, device_id: deviceId, poll_id: surveyId };
    const retry = RetryStrategy.ErrorMessageWithManualRetry;
    // The server may answer with a file that is no table, such as JSON. Testing the start of the
    // type lets `text/csv; charset=utf-8` pass and turns `application/json` into an error.
    return this.doRawRequest(baseUrl, '/poll/export', form, undefined, retry).pipe(
      map((file) => (file instanceof Blob && file.type.startsWith('text/csv') ? file : new ApiError())),
    );
  }

  triggerLoadSurveysListEvent(load: boolean): void {
    this.loadSurveysListSubject.next(load);
  }

  /**
   * An id that is not in the list removes nothing, but subscribers still get a new state.
   */
  removeFromList(surveyId: number): void {
    this.changeList((surveys) => surveys.filter(({ id }) => id !== surveyId));
  }

  /**
   * Replaces the details as a whole and keeps the order. A survey that is not in the list is not
   * added, since the event does not say whether it meets the constraint.
   */
  onPollEdited(edited: SurveyDetails): void {
    this.changeList((surveys) => surveys.map((survey) => (survey.id === edited.id ? edited : survey)));
  }

  /**
   * The one way in which a loaded list is changed locally. `change` has to return a new array, as
   * `filter` and `map` do, because subscribers may still hold the old one. The constraint is
   * carried over, and a null list counts as empty.
   */
  private changeList(change: (surveys: SurveyDetails[]) => SurveyDetails[]): void {
    const { constraint, surveys } = this._surveysSource.value;
    this._surveysSource.next({ constraint, surveys: change(surveys ?? []) });
  }

  /**
   * Read anew for each request, so a change of company in the session applies from the next call
   * on. Without a company the id is undefined.
   */
  private company() {
    return { company_id: this.session.company?.id };
  }
}

/**
 * Shared by `create` and `edit`, so both send the same header. A `hiddenResults` that is set wins;
 * otherwise the value is derived from the privacy type, as for `Hidden`, which gives true. Times
 * go out in Unix seconds: a start of 100,000 ms becomes 100.
 */
const headerFields = (details: SurveyDetails) => ({
  name: details.name,
  description: details.description,
  hidden_results: details.hiddenResults || details.privacyTypeToHiddenResults(),
  privacy_type: details.privacyType,
  start_time: details.getUnixStartTime(),
  end_time: details.getUnixEndTime(),
});

/**
 * The part that creating and editing an answer have in common. The callers add `position`
 * themselves, as it is the place in the question and not taken from the answer.
 */
const answerFields = (answer: SurveyAnswer) => ({
  allday: answer.allday,
  start_time: answer.getUnixStartTime(),
  end_time: answer.getUnixEndTime(),
  answer_text: answer.answerText,
  answer_limit: answer.answerLimit,
});
