/*
 * Draws a survey's facts as a wrapping grid of icon, label and value. An entry translates its
 * label key itself, while its value arrives as projected content, already in its final wording.
 * The grid puts whatever its host projects first and then derives the schedule from the survey's
 * details. Without a start time the start entry is left out, whereas the end entry stays and shows
 * the open-end text instead.
 */
import { ChangeDetectionStrategy, Component, input } from '@angular/core';
import type { SurveyDetails } from '@core/models/surveys/survey';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { IconComponent } from '@kit/icon/icon.component';
import { TranslatePipe } from '@ngx-translate/core';
import dayjs from 'dayjs';

/** One entry of a survey's details: an icon, a small label and the host's value. */
@Component({
  selector: 'app-survey-fact',
  imports: [IconComponent, TranslatePipe],
  template: '<app-icon [icon]="icon()" /><div><small>{{ label() | translate }}</small><ng-content /></div>',
  styles: `
    :host {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      color: var(--text);
    }
    small {
      display: block;
      color: var(--text-faint);
      font: var(--type-meta);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SurveyFactComponent {
  /**
   * Takes the enum's string values, so that a template can write icon="calendar" without importing
   * the enum.
   */
  readonly icon = input.required<`${IconBaseEnum}`>();
  /** Translation key. */
  readonly label = input.required<string>();
}

/** The host's facts about a survey, followed by its schedule. */
@Component({
  selector: 'app-survey-facts',
  imports: [SurveyFactComponent, TranslatePipe],
  template: `
    <ng-content />
    @if (details().startTime; as start) {
      <app-survey-fact label="dashboard.surveys.surveyCreate.dateStartHead" icon="calendar">{{
        'dashboard.surveys.surveyCreate.startTime' | translate: partsOf(start)
      }}</app-survey-fact>
    }
    <app-survey-fact label="dashboard.surveys.surveyCreate.dateEndHead" icon="calendar">
      @if (details().endTime; as end) {
        {{ 'dashboard.surveys.surveyCreate.endTime' | translate: partsOf(end) }}
      } @else {
        {{ 'dashboard.surveys.surveyCreate.openEnd' | translate }}
      }
    </app-survey-fact>
  `,
  styles:
    ':host { display: grid; grid-template-columns: repeat(auto-fit, minmax(220px, 1fr)); gap: var(--space-3); }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SurveyFactsComponent {
  readonly details = input.required<SurveyDetails>();

  protected partsOf(moment: Date) {
    return { date: dayjs(moment).format('DD.MM.YY'), time: dayjs(moment).format('HH:mm') };
  }
}
