/*
 * Edits the questions of a survey form in place: their order, their answer options and the limit
 * on how many may be chosen. Options are created and changed in a dialog, whose result is put into
 * the selected question's array. Dragging and the keyboard share one method for moving entries,
 * which also keeps the selection on its question. As the form is a plain object that is changed
 * directly, some steps have to tell Angular themselves that the view is out of date.
 */
import { CdkDrag, CdkDropList, moveItemInArray } from '@angular/cdk/drag-drop';
import {
  ChangeDetectionStrategy,
  ChangeDetectorRef,
  Component,
  inject,
  input,
  linkedSignal,
} from '@angular/core';
import { FormsModule } from '@angular/forms';
import { type SurveyAnswer, SurveyAnswerType, type SurveyQuestion } from '@core/models/surveys/survey';
import { ButtonComponent } from '@kit/button/button.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { MenuItemComponent } from '@kit/menu/menu-item.component';
import { MenuComponent } from '@kit/menu/menu.component';
import { MenuDirective } from '@kit/menu/menu.directive';
import { injectDialogs } from '@kit/modal/dialogs';
import { SelectBoxComponent } from '@kit/selection/select-box.component';
import { TranslatePipe } from '@ngx-translate/core';
import { AnswerTextComponent } from '../answering/date-time-text.component';
import { OptionModalComponent } from './option-modal.component';
import type { SurveyForm } from './survey-form';

/** Where a change of the answer limit came from. */
export enum AnswerLimitChangeType {
  DropdownChange = 'dropdownChange',
  LabelInputChange = 'labelInputChange',
}

/** The questions of a survey beside the editor of the selected one. Alt with an arrow key moves an entry. */
@Component({
  selector: 'app-question-editor',
  imports: [
    AnswerTextComponent,
    ButtonComponent,
    CdkDrag,
    CdkDropList,
    FocusOnInitDirective,
    FormsModule,
    IconButtonComponent,
    IconComponent,
    LabelInputComponent,
    MenuComponent,
    MenuDirective,
    MenuItemComponent,
    SelectBoxComponent,
    TranslatePipe,
  ],
  templateUrl: './question-editor.component.html',
  styleUrls: ['./fields.css', './question-editor.component.css'],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class QuestionEditorComponent {
  readonly form = input.required<SurveyForm>();
  /** The selected question. */
  readonly question = input.required<SurveyQuestion>();
  private readonly dialogs = injectDialogs();
  private readonly changes = inject(ChangeDetectorRef);

  protected readonly answerLimitChangeType = AnswerLimitChangeType;
  protected readonly questionTypes = Object.values(SurveyAnswerType).map((value) => ({
    value,
    text: `dashboard.surveys.surveyCreate.questionType.${value}`,
  }));
  /**
   * The value 2 stands for any limit but one, not for exactly two.
   */
  protected readonly optionLimits = [
    { value: 1, text: 'dashboard.surveys.surveyCreate.settings.one' },
    { value: 2, text: 'dashboard.surveys.surveyCreate.settings.multiple' },
  ];
  /** As typed, which may be no limit at all. */
  protected readonly limitText = linkedSignal(() => String(this.question().answerLimit ?? ''));
  /**
   * A question without a limit falls under 2, 'multiple', as well.
   */
  protected readonly selectedOptionLimit = linkedSignal<number>(() =>
    this.question().answerLimit === 1 ? 1 : 2,
  );

  /**
   * Typing updates the question and the text but leaves the dropdown alone; choosing in the
   * dropdown sets all three.
   */
  protected updateAnswerLimit(change: AnswerLimitChangeType, value: string | number): void {
    this.question().answerLimit = String(value);
    this.limitText.set(String(value));
    if (change === AnswerLimitChangeType.DropdownChange) this.selectedOptionLimit.set(Number(value));
  }

  /** Only once the field is left: the "1" on the way to "12" must not lock it. */
  protected showAcceptedLimit(): void {
    // Reads back what the question made of the typed text, here as a number.
    const { answerLimit } = this.question();
    if (!answerLimit) return;
    this.limitText.set(String(answerLimit));
    // Maps the limit to an entry of the dropdown: 12 becomes 2, 'multiple', and 1 stays 1.
    this.selectedOptionLimit.set(Math.min(answerLimit, 2));
  }

  protected async editAnswer(answer?: SurveyAnswer): Promise<void> {
    const { type, answers } = this.question();
    const result = await this.dialogs.open(async () => OptionModalComponent, { type, answer });
    if (!result) return;
    // The dialog returns a new object, so the former id is carried over to keep it the same
    // option. It takes the old one's place in the array, and the order stays.
    if (answer) answers[answers.indexOf(answer)] = Object.assign(result, { id: answer.id });
    else answers.push(result);
    // The array was changed after an await and without a signal, which an OnPush component does
    // not notice by itself.
    this.changes.markForCheck();
  }

  /** What comes next takes the focus. The list must not scroll another option under the pointer. */
  protected removeAnswer(answer: SurveyAnswer, next: HTMLElement): void {
    const question = this.question();
    // Compared by identity rather than by id, since several unsaved options can have the same
    // empty id.
    question.answers = question.answers.filter((other) => other !== answer);
    next.focus({ preventScroll: true });
  }

  /** The selection stays with its question. */
  protected drop(list: unknown[], from: number, to: number): void {
    const form = this.form();
    // Has to be read before the move, as the selection is kept as an index. With A, B, C and B
    // selected, moving A to the end gives B, C, A, and the index goes from 1 to 0. If the list
    // holds options instead, the index comes out unchanged.
    const selected = form.question;
    moveItemInArray(list, from, to);
    form.actualQuestion = form.questions.indexOf(selected);
  }

  protected moveByKey(list: unknown[], index: number, event: KeyboardEvent): void {
    // Arrow keys without Alt keep their usual effect.
    if (!event.altKey || (event.key !== 'ArrowUp' && event.key !== 'ArrowDown')) return;
    event.preventDefault();
    // At the ends the target lies outside the list, such as -1 for the first entry.
    // `moveItemInArray` clamps it, so the entry stays where it is.
    this.drop(list, index, index + (event.key === 'ArrowUp' ? -1 : 1));
    // An element that is moved in the document loses the focus.
    this.changes.detectChanges();
    (event.target as HTMLElement).focus();
  }
}
