/*
 * Shows a single answer of a survey question with its checkbox or radio button, and where allowed
 * its count, its share of the votes and the faces of its voters. It keeps no choice of its own: a
 * click emits the answer's id, and the parent passes the result back through the checked input.
 * Voters, fullness and share are computed from the answer and from the counts of its siblings. The
 * votes button and the faces both open the same list of people.
 */
import { ChangeDetectionStrategy, Component, computed, input, output, signal } from '@angular/core';
import type { SurveyAnswer } from '@core/models/surveys/survey';
import { injectNames } from '@core/session/names';
import { AvatarWrapperComponent } from '@kit/avatar/avatar-wrapper.component';
import { CheckboxComponent } from '@kit/controls/checkbox.component';
import { RadioButtonComponent } from '@kit/controls/radio-button.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { TooltipDirective } from '@kit/tooltip/tooltip.directive';
import { SurveyPeopleComponent } from '../survey-people.component';
import { AnswerTextComponent } from './date-time-text.component';

/**
 * Limits only the row of faces; the dialog lists all voters.
 */
const SHOWN_FACES = 7;

/** One answer to choose, with its votes and voters where they may be shown. */
@Component({
  selector: 'app-survey-question-item',
  imports: [
    AnswerTextComponent,
    AvatarWrapperComponent,
    CheckboxComponent,
    DIALOG_PARTS,
    RadioButtonComponent,
    SurveyPeopleComponent,
    TooltipDirective,
  ],
  template: `
    @let shown = answer();
    @let isDisabled = readonlyAnswers() || isFullLimit();
    @let refusal =
      isFullLimit() && !readonlyAnswers() ? ('dashboard.surveys.surveyDetail.fullLimit' | translate) : null;
    <div class="choice" [appTooltip]="refusal">
      @if (inputType() === 'checkbox') {
        <app-checkbox
          [id]="id"
          [isSelected]="checked()"
          [disabled]="isDisabled"
          (isSelectedChange)="choose()"
        />
      } @else {
        <app-radio-button
          [id]="id"
          [name]="group()"
          [value]="true"
          [model]="checked()"
          [disabled]="isDisabled"
          (changeValue)="choose()"
        />
      }
      <div class="what">
        <label [for]="id" [class.checked]="checked()"
          ><app-answer-text [answer]="shown" [showLimit]="showLimit()"
        /></label>
        @if (showAnswerCount()) {
          @if (shown.answerCount) {
            <button
              type="button"
              class="votes"
              [disabled]="!voters().length"
              (click)="showMemberModal.set(true)"
            >
              <b>{{ shown.answerCount }}</b>
              {{ 'dashboard.surveys.surveyDetail.votes' | translate: { count: shown.answerCount } }}
            </button>
          }
          <span class="bar"><i [class.leading]="isLeading()" [style.width.%]="share()"></i></span>
        }
        @if (refusal) {
          <span class="refusal">{{ refusal }}</span>
        }
      </div>
    </div>
    @if (showAnswerCount() && !hiddenResults()) {
      <app-avatar-wrapper balloonPosition="left" [items]="faces()" (select)="showMemberModal.set(true)" />
    }
    @if (showMemberModal()) {
      <app-modal [width]="400" (close)="showMemberModal.set(false)">
        <app-modal-head><app-answer-text [answer]="shown" /></app-modal-head>
        <app-modal-content><app-survey-people [users]="voters()" [sizePx]="40" /></app-modal-content>
      </app-modal>
    }
  `,
  styles: `
    :host,
    .choice {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      min-height: 52px;
    }
    .choice,
    .what {
      flex: 1;
    }
    .what {
      display: grid;
      grid-template-columns: minmax(0, 1fr) auto;
      gap: 6px var(--space-3);
    }
    .checked {
      font-weight: 700;
    }
    .votes {
      position: relative;
      color: var(--text-faint);
      font: var(--type-note);
    }
    .votes::after {
      content: '';
      position: absolute;
      inset: -6px;
    }

    .votes:disabled {
      cursor: default;
    }
    b {
      color: var(--text);
    }
    .bar {
      grid-column: 1 / -1;
      height: 6px;
      border-radius: 3px;
      background: var(--chosen);
    }
    i {
      display: block;
      height: 100%;
      border-radius: inherit;
      background: var(--icon-faint);
    }
    .leading {
      background: var(--action);
    }
    .refusal {
      grid-column: 1 / -1;
      padding-block-end: var(--space-2);
      color: var(--text-faint);
      font: var(--type-note);
    }
    /* Fingers get no tooltip. */
    @media (hover: hover) {
      .refusal {
        display: none;
      }
    }
    app-avatar-wrapper {
      width: 170px;
    }
    @media (width < 600px) {
      app-avatar-wrapper {
        display: none;
      }
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SurveyQuestionItemComponent {
  /**
   * Shared by all instances, so that each control gets an element id of its own, answer1, answer2
   * and so on, which its label refers to.
   */
  private static count = 0;
  readonly answer = input.required<SurveyAnswer>();
  /** Names the controls of one question. */
  readonly group = input.required<string>();
  /**
   * Decides only which control is drawn. Both kinds report a click in the same way, so whether a
   * choice replaces or extends the others is up to the parent.
   */
  readonly inputType = input.required<'checkbox' | 'radio'>();
  /** The counts of all answers of the question. */
  readonly votes = input.required<number[]>();
  readonly checked = input(false);
  readonly hiddenResults = input(false);
  readonly readonlyAnswers = input(false);
  readonly showLimit = input(false);
  readonly showAnswerCount = input(false);
  /**
   * Carries the id of the clicked answer and not whether it is now chosen, which the parent has to
   * work out from its own state.
   */
  readonly onCheckedAnswer = output<number>();
  /** Of the control. A draft's answers have no ids yet. */
  protected readonly id = `answer${++SurveyQuestionItemComponent.count}`;

  private readonly names = injectNames();
  protected readonly showMemberModal = signal(false);
  /**
   * Empty when results are hidden, which also disables the votes button, so the list of people
   * cannot be opened from it.
   */
  protected readonly voters = computed(() =>
    this.hiddenResults() ? [] : this.names.sorted(this.answer().users),
  );
  protected readonly faces = computed(() => this.voters().slice(0, SHOWN_FACES));
  /**
   * Full if the server says so or if the count has reached the limit: 5 votes of 5 are full, 4 are
   * not. Without a limit the comparison is with Infinity, so the count alone never fills the
   * answer. A missing count is taken as 0.
   */
  protected readonly isFullLimit = computed(() => {
    const { answerLimitReached, answerLimit, answerCount } = this.answer();
    return answerLimitReached || (answerCount ?? 0) >= (answerLimit ?? Infinity);
  });
  /**
   * Ties lead together: with votes of 4, 4 and 1 the first two are both marked. If nobody has
   * voted, every count of 0 equals the maximum, but the bar then has no width and nothing is seen.
   */
  protected readonly isLeading = computed(() => this.answer().answerCount === Math.max(...this.votes()));
  /**
   * A percentage of all votes of the question and not of its voters: with counts of 3 and 1 the
   * first gets 75. A sum of 0 is replaced by 1, which gives 0 percent instead of a division by
   * zero.
   */
  protected readonly share = computed(
    () =>
      (100 * (this.answer().answerCount ?? 0)) / (this.votes().reduce((sum, count) => sum + count, 0) || 1),
  );

  /**
   * Relies on an answer that has been stored, since one of a draft has no id to emit. Drafts
   * therefore need readonlyAnswers, which disables the control.
   */
  protected choose(): void {
    this.onCheckedAnswer.emit(this.answer().id!);
  }
}
