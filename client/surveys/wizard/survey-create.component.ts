/*
 * Runs the four-step survey wizard around one SurveyForm, which is edited in place until it is
 * saved. On start, load builds a blank form or reads the stored survey. nextStep then either moves
 * on or, at the last step or for a running survey, hands over to saveStep. Both moving forward and
 * saving pass through verify, which leads back to the step of the first broken rule. While
 * isLoading is set, neither a second save nor a change of step can start, because saveSurvey is
 * still writing ids into the form.
 */
import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  ElementRef,
  type OnInit,
  afterRenderEffect,
  computed,
  inject,
  input,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { SurveyInviteType, SurveyService } from '@api/surveys/survey.service';
import { PollPrivacyType } from '@core/models/surveys/survey';
import { ApiError, NO_ANSWER } from '@core/request/api-error';
import { FeedbackService } from '@core/services/feedback.service';
import { selectPermissions } from '@core/store/permissions';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { DateTimePickerComponent } from '@kit/date-time/date-time-picker.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { injectDialogError } from '@kit/modal/dialog-error';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { DIALOG_PARTS, ModalComponent } from '@kit/modal/dialog-parts';
import { GONE, injectSharedEdits } from '@kit/modal/shared-edits';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SelectBoxComponent } from '@kit/selection/select-box.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TabsHeadComponent, TabsHeadItemComponent } from '@kit/tabs/tabs-head.component';
import { WizardNavigationItemComponent } from '@kit/wizard/wizard-navigation.component';
import { WizardStepBaseDirective } from '@kit/wizard/wizard.directives';
import { WizardService } from '@kit/wizard/wizard.service';
import { DepartedPeopleService } from '@messaging/chats/departed-people.service';
import { Store } from '@ngrx/store';
import { TranslateService } from '@ngx-translate/core';
import { map } from 'rxjs';
import { SurveyQuestionComponent } from '../answering/survey-question.component';
import { SurveyFactComponent, SurveyFactsComponent } from '../survey-facts.component';
import { InvitePanelComponent, injectWritableChannels } from './invite-panel.component';
import { QuestionEditorComponent } from './question-editor.component';
import { AlreadyPublishedError, loadSurveyForm, saveSurvey } from './save-survey';
import type { SurveyContent } from './survey-content';
import { SurveyForm } from './survey-form';
import { SurveyOverlayCloseBtnComponent } from './survey-overlay-close-btn.component';

const TEXTS = 'dashboard.surveys.surveyCreate';
/**
 * The order is tied to the step numbers in verifySurveyModel: 1 holds name and schedule, 2 the
 * questions, 3 the invitations. The length also decides which step publishes.
 */
const STEPS = ['information', 'createQuestion', 'invite', 'verify'].map((step) => `${TEXTS}.${step}`);
const BANNER_MILLISECONDS = 3000;

/** Creates a survey, finishes a draft or changes a running survey. Nothing is sent until the user saves. */
@Component({
  selector: 'app-surveys-create',
  imports: [
    DateTimePickerComponent,
    DIALOG_PARTS,
    FocusOnInitDirective,
    FormRedirectionGuardComponent,
    FormsModule,
    InvitePanelComponent,
    LabelInputComponent,
    LoadFailedComponent,
    QuestionEditorComponent,
    SelectBoxComponent,
    SpinnerComponent,
    SurveyFactComponent,
    SurveyFactsComponent,
    SurveyOverlayCloseBtnComponent,
    SurveyQuestionComponent,
    TabsHeadComponent,
    TabsHeadItemComponent,
    ToggleComponent,
    WizardNavigationItemComponent,
  ],
  providers: [WizardService],
  templateUrl: './survey-create.component.html',
  styleUrls: ['./fields.css', './survey-create.component.css'],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SurveyCreateComponent implements OnInit {
  /**
   * Null for a new survey. An id may belong to a draft or to a running survey; the loaded form
   * tells which.
   */
  readonly surveyId = input<number | null>(null);
  private readonly service = inject(SurveyService);
  private readonly departed = inject(DepartedPeopleService);
  private readonly wizard = inject(WizardService);
  private readonly feedback = inject(FeedbackService);
  private readonly translate = inject(TranslateService);
  private readonly destroyRef = inject(DestroyRef);
  private readonly permissions = inject(Store).selectSignal(selectPermissions);
  private readonly writableChannels = injectWritableChannels();
  private readonly dialog = viewChild.required<ModalComponent>('dialog');
  private readonly top = viewChild.required<ElementRef<HTMLElement>>('top');

  /**
   * Gives each field of the shared record its label; start and end are grouped because they form
   * one range. The two invite fields are not grouped here, since saveSurvey does that itself when
   * people and channels meet.
   */
  private readonly edits = injectSharedEdits<SurveyContent>(
    {
      name: `${TEXTS}.name`,
      description: `${TEXTS}.description`,
      privacyType: `${TEXTS}.restriction`,
      startTime: `${TEXTS}.scheduling`,
      endTime: `${TEXTS}.scheduling`,
      questions: `${TEXTS}.questions`,
      inviteTo: `${TEXTS}.invite`,
      inviteIds: `${TEXTS}.invite`,
    },
    [['startTime', 'endTime']],
  );

  protected readonly steps = STEPS;
  protected readonly surveyPrivacyTypes = Object.values(PollPrivacyType).map((value) => ({
    value,
    text: `dashboard.surveys.surveyCreate.privacyType.${value}`,
  }));
  /**
   * Null until loading succeeds. Edits change the object in place and do not notify this signal,
   * so a computed value may rely only on parts of the form that stay fixed, such as isRunning.
   */
  protected readonly form = signal<SurveyForm | null>(null);
  protected readonly hasLoadFailed = signal(false);
  /**
   * Set while a save runs, not while the survey is being read.
   */
  protected readonly isLoading = signal(false);
  protected readonly errorMessage = injectDialogError();
  protected readonly editSurveyParticipantsTabActive = signal(false);
  /** Counts from 1. */
  protected readonly actualStep = toSignal(this.wizard.currentIndex$.pipe(map((index) => index + 1)), {
    requireSync: true,
  });
  protected readonly forwardText = computed(() => {
    // A running survey is saved from whichever step is shown, so the label is the same on all of
    // them.
    if (this.form()?.isRunning) return 'dashboard.surveys.surveyCreate.edit.saveChanges';
    // Only a stored draft gets the publish text at step 4. Otherwise the step number is the key,
    // so step 2 reads the text named 2.
    return this.surveyId() && this.actualStep() === STEPS.length
      ? 'dashboard.surveys.surveyCreate.publish'
      : `dashboard.surveys.surveyCreate.${this.actualStep()}`;
  });

  constructor() {
    this.wizard.updateWizardSteps(STEPS.map(() => new WizardStepBaseDirective()));
    // In a low window the whole dialog scrolls, and the button that leads on is at its end.
    afterRenderEffect(() => {
      // Read only so that the effect runs again after each change of step.
      this.actualStep();
      this.top().nativeElement.scrollIntoView({ block: 'nearest' });
    });
  }

  ngOnInit(): void {
    // Closing waits for a microtask, so that the event does not change the surroundings in the
    // middle of the change detection that is creating this component.
    if (this.permissions()?.createPolls) void this.load();
    else queueMicrotask(() => this.close());
  }

  protected async load(): Promise<void> {
    const id = this.surveyId();
    // What this user may invite decides the tab of a new survey.
    const kind = this.permissions()?.inviteContactsToPolls
      ? SurveyInviteType.Users
      : SurveyInviteType.Channels;
    // Cleared first, so that loading can be tried again after a failure.
    this.hasLoadFailed.set(false);
    try {
      const form = id ? await this.read(id) : new SurveyForm(kind);
      // A draft without invitations can still change its kind, so it starts with the one this user
      // may invite. The opened record stays valid, as its inviteTo is null while nobody is
      // invited. A running survey keeps its kind.
      if (!form.isRunning && !form.invited.length) form.activeInvitingTab = kind;
      this.form.set(form);
    } catch (error) {
      console.error('[ERROR] SurveyCreateComponent.ngOnInit error loading questions, see', error);
      this.hasLoadFailed.set(true);
    }
  }

  /** The tab does not change while it holds something unfinished, such as a name that was typed but not chosen. */
  protected showParticipants(isShown: boolean): void {
    if (this.dialog().form.checkFinished()) this.editSurveyParticipantsTabActive.set(isShown);
  }

  protected nextStep(form: SurveyForm): void {
    // For a running survey, true does not publish again: saveSurvey returns before that stage. It
    // does make verify apply the full rules instead of those for a draft.
    if (form.isRunning || this.actualStep() === STEPS.length) void this.saveStep(form, true);
    else this.jump2Step(form, this.actualStep() + 1);
  }

  protected jump2Step(form: SurveyForm, step: number): void {
    if (this.isLoading()) return;
    // Going back is free. Going forward checks each step before the target: from 1 to 3, the rules
    // of steps 1 and 2. The wizard itself counts from 0, hence the subtraction.
    if (step <= this.actualStep() || this.verify(form, step)) this.wizard.goToIndex(step - 1);
  }

  protected async saveStep(form: SurveyForm, publish: boolean): Promise<void> {
    // The target is one past the current step, so its own rules count too. A draft saved at step 2
    // is checked for steps 1 and 2, with incomplete parts allowed.
    if (this.isLoading() || !this.verify(form, this.actualStep() + 1, !publish)) return;
    this.isLoading.set(true);
    try {
      // False means that the user turned back to the form, so the dialog stays open without an
      // error. The finally block still releases the lock.
      if (!(await saveSurvey(this.service, form, publish, this.edits, this.read))) return;
    } catch (error) {
      // An expected outcome that the user is told about, so it is not logged as a failure.
      if (!(error instanceof AlreadyPublishedError))
        console.error('[ERROR] SurveyCreateComponent.saveStep failed to save the survey', error);
      if (error instanceof ApiError && error.shortMessage === 'no_permission')
        void this.departed.explain(error, form.users);
      return this.errorMessage.set(this.describe(error));
    } finally {
      this.isLoading.set(false);
    }
    // The dialog may have gone while the save ran. Closing now would send an event through the
    // shared service that no longer concerns this dialog.
    if (this.destroyRef.destroyed) return;
    if (this.surveyId())
      this.feedback.setFeedback({
        type: 'success',
        text: this.translate.instant('dashboard.surveys.surveyCreate.create.success'),
        milliseconds: BANNER_MILLISECONDS,
      });
    else this.service.triggerLoadSurveysListEvent(true);
    this.close();
  }

  protected close(): void {
    this.service.showSurveyCreate$.next({ id: null, showCreationModel: null });
  }

  /**
   * An arrow function, because saveSurvey receives it as a bare value and calls it without this
   * component. It serves the first load as well as the fresh read before a stored survey is saved.
   */
  private readonly read = (id: number): Promise<SurveyForm> =>
    loadSurveyForm(this.service, id, this.writableChannels());

  private describe(error: unknown): string {
    const texts = `${TEXTS}.create`;
    // Errors can arrive after the dialog has gone; texts that speak to someone still at the form
    // are then replaced by general ones.
    const isOpen = !this.destroyRef.destroyed;
    if (error instanceof AlreadyPublishedError) return `${texts}.alreadyPublished`;
    if (error instanceof ApiError && error.shortMessage === GONE) return 'sharedEdits.gone';
    // The next attempt goes on where this one ended, so nothing is made twice.
    if (error instanceof ApiError && error.isUnanswered) return isOpen ? `${texts}.unanswered` : NO_ANSWER;
    return isOpen && !this.surveyId() ? `${texts}.failed` : `${texts}.error`;
  }

  /** Shows the first broken rule over the place where it can be mended. */
  private verify(form: SurveyForm, target: number, isDraft = false): boolean {
    // Comes before the rules, because a control may hold input that has not reached the form yet.
    if (!this.dialog().form.checkFinished()) return false;
    const problem = form.verifySurveyModel(target, isDraft);
    if (!problem) return true;
    // Question 0 is a valid index, so only a missing one keeps the current question.
    form.actualQuestion = problem.question ?? form.actualQuestion;
    this.wizard.goToIndex(problem.step - 1);
    this.editSurveyParticipantsTabActive.set(false);
    this.errorMessage.set(problem.message);
    return false;
  }
}
