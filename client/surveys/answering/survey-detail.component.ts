/*
 * Holds a local entry for each question of a survey, lets the user move between them and sends the
 * touched ones when leaving the last. Entries derive from the loaded survey, so loading it again
 * replaces them together with any unsent choice. Storing sorts refusals into answers that were
 * full and other failures, refreshes what the server has changed and keeps the dialog open to show
 * them. Without refusals the dialog closes itself through the survey service.
 */
import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  computed,
  inject,
  input,
  linkedSignal,
  signal,
} from '@angular/core';
import { SurveyService } from '@api/surveys/survey.service';
import { DialogMessageKind } from '@core/dialogs/dialog-message';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { Survey, SurveyQuestion, type SurveyStatus } from '@core/models/surveys/survey';
import { ApiError } from '@core/request/api-error';
import { injectNames } from '@core/session/names';
import { TolvarinService } from '@core/session/tolvarin.service';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { AlertComponent } from '@kit/panels/alert.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { firstValueFrom } from 'rxjs';
import { injectSurvey } from '../load-survey';
import { SurveyFactComponent, SurveyFactsComponent } from '../survey-facts.component';
import { SurveyQuestionComponent } from './survey-question.component';
import { SurveyTitleComponent } from './survey-title.component';
import { storedChoiceOf, visibilityOf } from './visibility';

/** A question while it is being answered. */
interface Entry {
  question: SurveyQuestion;
  /**
   * The ids of the chosen answers; empty while nothing is chosen.
   */
  choice: readonly number[];
  /** Answered before the dialog opened. */
  isSettled: boolean;
  /** Is to be sent. */
  isTouched: boolean;
}

/** The numbers of the questions that were not stored: because an answer had filled up, or for another reason. */
interface Refusals {
  /**
   * Counted from 1, as the user sees the questions.
   */
  full: number[];
  failed: number[];
  /** Why another attempt would fail, too: the survey is no longer active. */
  status?: SurveyStatus;
}

/**
 * Recognised by the server's wording, since the short message alone also covers other denials. If
 * the text changes, such a refusal counts as an ordinary failure.
 */
const isFull = ({ shortMessage, message }: ApiError) =>
  shortMessage === 'request_denied' && !!message?.includes('the answer_limit for the answer with id');

/** Leads through the questions of a survey and stores the answers after the last one. */
@Component({
  selector: 'app-survey-detail',
  imports: [
    AlertComponent,
    DIALOG_PARTS,
    FormRedirectionGuardComponent,
    IconButtonComponent,
    LoadFailedComponent,
    SpinnerComponent,
    SurveyFactComponent,
    SurveyFactsComponent,
    SurveyQuestionComponent,
    SurveyTitleComponent,
  ],
  templateUrl: './survey-detail.component.html',
  styleUrl: './dialog.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SurveyDetailComponent {
  readonly surveyId = input.required<number>();
  private readonly service = inject(SurveyService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly userId = inject(TolvarinService).userInfo?.id;
  private readonly destroyRef = inject(DestroyRef);

  protected readonly names = injectNames();
  protected readonly loading = injectSurvey(this.surveyId, () => this.close());
  protected readonly isStoring = signal(false);
  protected readonly surveyAnswerError = signal<Refusals | null>(null);
  /**
   * Can be written like any signal, but starts again at the first question when another survey is
   * shown.
   */
  protected readonly currentQuestionIdx = linkedSignal({ source: this.surveyId, computation: () => 0 });
  /**
   * Empty until the survey has loaded. A question with a stored choice starts out settled, and
   * none starts out touched, so answers the server already has are not sent again.
   */
  protected readonly entries = linkedSignal<Entry[]>(() =>
    (this.loading.survey()?.questions ?? []).map((question) => {
      const choice = storedChoiceOf(question.answers, this.userId);
      return { question, choice, isSettled: choice.length > 0, isTouched: false };
    }),
  );

  /**
   * With no entries this is true as well, since 0 >= -1, so nextQuestion never steps beyond the
   * list.
   */
  protected readonly isLast = computed(() => this.currentQuestionIdx() >= this.entries().length - 1);
  protected readonly view = computed(() => {
    const details = this.loading.survey()?.details;
    if (!details) return null;
    const invited = details.invitedUsers.some(({ id }) => id === this.userId);
    // The length is checked because every is true for an empty list, which would count a survey
    // that is still loading as answered. New choices leave isSettled alone, so the form does not
    // lock while the user is filling it in.
    const participated = this.entries().length > 0 && this.entries().every(({ isSettled }) => isSettled);
    const mayAnswer = details.status === 'active' && invited && !participated;
    return { details, invited, participated, mayAnswer, ...visibilityOf(details, this.userId) };
  });

  /**
   * Replaces the whole choice of the current question. It is marked for sending even if it ends up
   * equal to the stored one.
   */
  protected choose(choice: readonly number[]): void {
    this.change(this.currentQuestionIdx(), { choice, isTouched: true });
  }

  /**
   * Has no lower bound of its own, so it may be called only beyond the first question.
   */
  protected prevQuestion(): void {
    this.currentQuestionIdx.update((index) => index - 1);
  }

  protected nextQuestion(): void {
    if (this.isLast()) void this.store();
    else this.currentQuestionIdx.update((index) => index + 1);
  }

  protected close(): void {
    this.service.showSurveyDetails$.next(null);
  }

  /**
   * Sends the touched questions one after another. The loop walks the array as it was at the
   * start: change puts a new array into the signal, so updates made on the way do not disturb it.
   */
  private async store(): Promise<void> {
    const surveyId = this.surveyId();
    // Each await gives time to close the dialog or open another survey in it. An index would then
    // point into other entries, so the state is touched only while this holds.
    const isShown = () => !this.destroyRef.destroyed && this.surveyId() === surveyId;
    const refusals: Refusals = { full: [], failed: [] };
    this.isStoring.set(true);
    for (const [index, { question, choice, isTouched }] of this.entries().entries()) {
      if (!isTouched) continue;
      const result = await firstValueFrom(this.service.storeUserAnswer(question.id, choice));
      if (!(result instanceof ApiError)) continue;
      console.error('[ERROR] SurveyDetailComponent.nextQuestion() failed to store answers', result);
      refusals[isFull(result) ? 'full' : 'failed'].push(index + 1);
      // Other failures keep the user's choice as it is. For a full answer the question is fetched
      // again, so that the new counts show and the choice falls back to what the server has
      // stored.
      if (!isFull(result)) continue;
      const fresh = await this.reloaded(question);
      if (isShown())
        this.change(index, { question: fresh, choice: storedChoiceOf(fresh.answers, this.userId) });
    }
    // Asked only after failures with no full answer to explain them, to learn whether the survey
    // has ended in the meantime.
    const latest = refusals.failed.length ? await firstValueFrom(this.service.details(surveyId)) : null;
    if (latest instanceof Survey && latest.details.status !== 'active')
      refusals.status = latest.details.status;
    // Comes before the check below, as the component may live on with another survey and would
    // otherwise go on showing that it is storing.
    this.isStoring.set(false);
    if (!isShown()) return;
    if (refusals.status || (latest instanceof ApiError && latest.shortMessage)) this.loading.reload();
    if (refusals.full.length || refusals.failed.length) this.surveyAnswerError.set(refusals);
    else {
      // Somebody who only paged through sees the dialog close without a message, since nothing was
      // sent.
      if (this.entries().some(({ isTouched }) => isTouched))
        this.messages
          .showToastWithHtml(DialogMessageKind.success, 'dashboard.surveys.surveyDetail.answered')
          .subscribe();
      this.close();
    }
  }

  /**
   * Puts fresh answers on a clone, so the question of the loaded survey is not altered. If they
   * cannot be read, the old question is returned and the dialog goes on with the counts it had.
   */
  private async reloaded(question: SurveyQuestion): Promise<SurveyQuestion> {
    const answers = await firstValueFrom(this.service.listAnswers(question.id));
    if (!(answers instanceof ApiError)) return Object.assign(SurveyQuestion.clone(question), { answers });
    console.error(
      `[ERROR] SurveyDetailComponent.nextQuestion failed to retrieve answers for question ${question.id}, see error`,
      answers,
    );
    return question;
  }

  /**
   * Makes a new array and a new entry, which is what lets the signal notice the change. The index
   * must exist, since with throws a RangeError otherwise.
   */
  private change(index: number, changes: Partial<Entry>): void {
    this.entries.update((entries) => entries.with(index, { ...entries[index], ...changes }));
  }
}
