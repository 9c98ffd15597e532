/*
 * Shows a survey's questions read-only in a dialog and keeps their votes up to date. The survey
 * comes from injectSurvey, and a computed adds to it the user's own choice and what that user may
 * see. Vote events for this survey and reconnects of the socket both end in a reload, after which
 * the computed builds the view anew. Closing goes through the service, both from the buttons and
 * when the survey is gone.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { SurveyService } from '@api/surveys/survey.service';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { ObjectChangeSocketService } from '@messaging/events/object-change-socket.service';
import { asyncScheduler, filter, merge, throttleTime } from 'rxjs';
import { injectSurvey } from '../load-survey';
import { SurveyQuestionComponent } from './survey-question.component';
import { SurveyTitleComponent } from './survey-title.component';
import { storedChoiceOf, visibilityOf } from './visibility';

/** A reload asks for every question, and many may vote at once. */
const RELOAD_WINDOW_MS = 2000;

/** All questions of a survey at once, with their votes. */
@Component({
  selector: 'app-survey-result',
  imports: [
    DIALOG_PARTS,
    LoadFailedComponent,
    SpinnerComponent,
    SurveyQuestionComponent,
    SurveyTitleComponent,
  ],
  template: `
    <app-modal [width]="700" [hideCloseBtn]="true" (close)="close()">
      <app-modal-head
        ><app-survey-title [details]="loading.survey()?.details" (closed)="close()"
      /></app-modal-head>
      <app-modal-content tabindex="0">
        @if (results(); as shown) {
          <h3>{{ 'dashboard.surveys.surveyResults.results' | translate }}</h3>
          @for (one of shown.questions; track one.question.id) {
            <app-survey-question
              [question]="one.question"
              [checkedAnswers]="one.choice"
              [readonlyAnswers]="true"
              [hiddenResults]="shown.hiddenResults"
              [showAnswerCount]="shown.showAnswerCount"
            />
          }
        } @else if (loading.hasFailed()) {
          <app-load-failed (retry)="loading.reload()" />
        } @else {
          <app-spinner />
        }
      </app-modal-content>
    </app-modal>
  `,
  styleUrl: './dialog.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SurveyResultComponent {
  readonly surveyResultsId = input.required<number>();
  private readonly service = inject(SurveyService);
  /**
   * Read once, when the dialog is created. It is undefined without userInfo, and then the choice
   * rests on isSelected.
   */
  private readonly userId = inject(TolvarinService).userInfo?.id;

  /**
   * The input is handed over unread: a required input has no value while the fields are being set,
   * and reading it here would throw.
   */
  protected readonly loading = injectSurvey(this.surveyResultsId, () => this.close());
  /**
   * Null until the first load succeeds, which leaves the template with the failure panel or the
   * spinner. The template asks for results first, so results already shown stay when a later
   * reload fails.
   */
  protected readonly results = computed(() => {
    const survey = this.loading.survey();
    if (!survey) return null;
    const questions = survey.questions.map((question) => ({
      question,
      choice: storedChoiceOf(question.answers, this.userId),
    }));
    return { questions, ...visibilityOf(survey.details, this.userId) };
  });

  constructor() {
    // The first vote passes at once, and further ones are gathered until the window ends. Votes at
    // 0, 500 and 1500 ms ask for a reload at 0 and at 2000 ms, so the last vote is not lost.
    const votes$ = inject(ObjectChangeSocketService).answerStored$.pipe(
      filter(({ poll }) => poll.id === this.surveyResultsId()),
      throttleTime(RELOAD_WINDOW_MS, asyncScheduler, { leading: true, trailing: true }),
    );
    // The reconnect joins after the throttle, so it does not wait for the window of the votes.
    // Without an argument, takeUntilDestroyed needs an injection context, which is why this is set
    // up in the constructor.
    merge(votes$, inject(SocketConnectionService).reconnect$)
      .pipe(takeUntilDestroyed())
      .subscribe(() => this.loading.reload());
  }

  protected close(): void {
    // The subject that carries the id of the survey to show also carries null when there is none
    // to show.
    this.service.showSurveyResults$.next(null);
  }
}
