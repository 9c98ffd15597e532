/*
 * Renders one question as a fieldset of answer items and turns each choice they report into a new
 * list of chosen ids. The answer limit decides the mode: a limit of 1 gives radio buttons,
 * anything else checkboxes. The chosen ids live in a two-way model, so a parent can bind the same
 * list. Every choice replaces that array, and the signals derived from it then lock or unlock the
 * unchecked items.
 */
import { ChangeDetectionStrategy, Component, computed, input, model } from '@angular/core';
import type { SurveyQuestion } from '@core/models/surveys/survey';
import { SurveyQuestionItemComponent } from './survey-question-item.component';

/** One question with its answers, and the rules for choosing among them. */
@Component({
  selector: 'app-survey-question',
  imports: [SurveyQuestionItemComponent],
  template: `
    <fieldset>
      <legend>
        <bdi>{{ question().name }}</bdi>
      </legend>
      @for (answer of answers(); track answer.id ?? answer) {
        @let isChecked = checkedAnswers().includes(answer.id!);
        <app-survey-question-item
          [answer]="answer"
          [group]="group"
          [inputType]="limit() > 1 ? 'checkbox' : 'radio'"
          [checked]="isChecked"
          [readonlyAnswers]="readonlyAnswers() || (!isChecked && isExhausted())"
          [hiddenResults]="hiddenResults()"
          [showLimit]="showLimit()"
          [showAnswerCount]="showAnswerCount()"
          [votes]="votes()"
          (onCheckedAnswer)="onCheckedAnswer($event)"
        />
      }
    </fieldset>
  `,
  styles: `
    :host {
      display: block;
      padding-block: var(--space-3);
      color: var(--text);
      overflow-wrap: anywhere;
    }
    legend {
      padding: 0;
      margin-block-end: var(--space-1);
      font: var(--type-heading);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SurveyQuestionComponent {
  private static count = 0;

  readonly question = input.required<SurveyQuestion>();
  /** The ids of the chosen answers. */
  readonly checkedAnswers = model<readonly number[]>([]);
  readonly hiddenResults = input(false);
  readonly showLimit = input(false);
  readonly readonlyAnswers = input(false);
  readonly showAnswerCount = input(false);

  /**
   * The static counter gives each instance its own group, such as question1 and question2, so two
   * questions in one dialog never share one.
   */
  protected readonly group = `question${++SurveyQuestionComponent.count}`;
  protected readonly answers = computed(() => this.question().answers);
  /**
   * With `||`, a limit of 0 means no limit, just like a missing one. Infinity then gives
   * checkboxes that are never exhausted.
   */
  protected readonly limit = computed(() => this.question().answerLimit || Infinity);
  /**
   * With a limit of 3 and three ids chosen, the unchecked items become read-only while the checked
   * ones stay open, so a choice can be taken back. A limit of 1 is left out, or the first radio
   * choice could not be changed for another.
   */
  protected readonly isExhausted = computed(
    () => this.limit() > 1 && this.checkedAnswers().length >= this.limit(),
  );
  protected readonly votes = computed(() => this.answers().map(({ answerCount }) => answerCount ?? 0));

  protected onCheckedAnswer(id: number): void {
    // A radio choice replaces the list, a checkbox toggles its id. Limits above 1 are not checked
    // here but through isExhausted in the template.
    this.checkedAnswers.update((ids) => {
      if (this.limit() === 1) return [id];
      return ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id];
    });
  }
}
