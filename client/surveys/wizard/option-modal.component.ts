/*
 * Lets the user fill in one answer option, either a text or a span of time, with an optional
 * limit. The fields are a working copy made when the dialog starts, so the option passed in stays
 * as it is until its owner takes over the result. Changing the start moves the end and the
 * earliest day on offer along with it. Saving hands the fields to `verifyAnswerModel`, and either
 * shows the rule that is broken or closes with a new option.
 */
import { ChangeDetectionStrategy, Component, type OnInit, input, output, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { daysOfOption, endFor, lastMinuteOfDay } from '@base/event-days';
import type { SurveyAnswer, SurveyAnswerType } from '@core/models/surveys/survey';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { DateTimePickerComponent } from '@kit/date-time/date-time-picker.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { AlertComponent } from '@kit/panels/alert.component';
import dayjs from 'dayjs';
import { type OptionFields, verifyAnswerModel } from './option-rules';
import { todaysSpan } from './survey-form';

/** Creates or changes one answer option. */
@Component({
  selector: 'app-option-modal',
  imports: [
    AlertComponent,
    DateTimePickerComponent,
    DIALOG_PARTS,
    FocusOnInitDirective,
    FormsModule,
    LabelInputComponent,
    ToggleComponent,
  ],
  template: `
    <app-modal [width]="480" (close)="closed.emit(undefined)">
      <app-modal-head>{{ 'dashboard.surveys.surveyCreate.addOption' | translate }}</app-modal-head>
      <app-modal-content class="fields">
        @if (type() === 'text') {
          <app-label-input
            appFocusOnInit
            [label]="'dashboard.surveys.surveyCreate.optionName' | translate"
            [(ngModel)]="fields.text"
            (enter)="save()"
          />
        } @else {
          @let pickerType = fields.allDay ? 'calendar' : 'both';
          <div class="pair">
            <app-date-time-picker
              [label]="('dashboard.surveys.surveyCreate.timeStart' | translate) + ' *'"
              [pickerType]="pickerType"
              [defaultValue]="fields.start"
              (dateTimeChange)="startTimeChange($event)"
            />
            <app-date-time-picker
              [label]="('dashboard.surveys.surveyCreate.timeEnd' | translate) + ' *'"
              [pickerType]="pickerType"
              [startDate]="firstDay"
              [defaultValue]="fields.end"
              (dateTimeChange)="fields.end = $event"
            />
          </div>
          <app-toggle
            [labelOn]="'dashboard.surveys.surveyCreate.allDay' | translate"
            [value]="fields.allDay"
            (valueChange)="fields.allDay = $event"
          />
        }
        <h3>{{ 'dashboard.surveys.surveyCreate.optionSettings' | translate }}</h3>
        <app-label-input
          numeric
          [label]="'dashboard.surveys.surveyCreate.limit' | translate"
          [(ngModel)]="fields.limit"
          (enter)="save()"
        />
        <p class="hint">{{ 'dashboard.surveys.surveyCreate.optionSettings.hint' | translate }}</p>
        @if (error()) {
          <app-alert type="danger">{{ error() | translate }}</app-alert>
        }
      </app-modal-content>
      <app-modal-footer
        ><app-button
          text="dashboard.surveys.surveyCreate.optionSave"
          buttonType="containedButton"
          (clicked)="save()"
      /></app-modal-footer>
    </app-modal>
  `,
  styleUrl: './fields.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class OptionModalComponent implements OnInit {
  readonly type = input.required<SurveyAnswerType>();
  /** The option to change. */
  readonly answer = input<SurveyAnswer>();
  /**
   * Emits undefined when the dialog is closed without saving, which `QuestionEditorComponent`
   * takes as no change.
   */
  readonly closed = output<SurveyAnswer | undefined>();

  /**
   * A translation key. The empty string shows no alert, and a message stays until the next attempt
   * to save.
   */
  protected readonly error = signal('');
  /**
   * Filled in `ngOnInit`, because the inputs have no values yet while the fields of the class are
   * initialised.
   */
  protected fields!: OptionFields;
  /** The earliest end that is offered. */
  protected firstDay: Date | null = null;

  ngOnInit(): void {
    const answer = this.answer();
    const [start, end] = answer ? spanOf(answer) : todaysSpan();
    // The limit is kept as text for the input field: 5 becomes '5', and no limit becomes ''.
    this.fields = {
      text: answer?.answerText ?? '',
      allDay: !!answer?.allday,
      start,
      end,
      limit: String(answer?.answerLimit ?? ''),
    };
    // Midnight of the start day, so that the end may fall on the same day. Whether it also lies
    // after the start is checked on saving. No start means no earliest day.
    this.firstDay = start && dayjs(start).startOf('day').toDate();
  }

  /**
   * The former start has to be read before it is overwritten, as `endFor` gets the old span along
   * with the new start.
   */
  protected startTimeChange(start: Date | null): void {
    const { start: former, end } = this.fields;
    this.fields.start = start;
    // A cleared start leaves the end and the earliest day as they were. Saving is then refused for
    // want of a start.
    if (!start) return;
    this.firstDay = dayjs(start).startOf('day').toDate();
    // If there was no former start, the new one stands in for it. If there was no end either, the
    // option is proposed to last until the last minute of the start's day.
    this.fields.end = end ? endFor(start, { start: former ?? start, end }) : lastMinuteOfDay(start);
  }

  protected save(): void {
    // A string is the key of a broken rule and keeps the dialog open; anything else is the
    // finished option.
    const result = verifyAnswerModel(this.type(), this.fields);
    if (typeof result === 'string') this.error.set(result);
    else this.closed.emit(result);
  }
}

/** Whole days are the same everywhere, and so not the instants that travel. */
function spanOf({ allday, startTime, endTime }: SurveyAnswer): [Date | null, Date | null] {
  // Options with a time of day keep their instants, and an option without a start has no days to
  // work out.
  if (!allday || !startTime) return [startTime, endTime];
  const { first, last } = daysOfOption(startTime, endTime);
  // The days become local times again, which is what the pickers show. `verifyAnswerModel` later
  // widens the end from the last minute to the last millisecond of its day.
  return [first.toDate(), lastMinuteOfDay(last)];
}
