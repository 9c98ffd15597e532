/*
 * Renders survey answers as text: a date answer as a translated span of time, any other as its own
 * words with an optional limit. The span is computed as a translation key plus values, so wording
 * and order stay with the translations. AnswerTextComponent picks the form by the type of the
 * answer and leaves dates to DateTimeTextComponent.
 */
import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';
import { daysOfOption } from '@base/event-days';
import type { SurveyAnswer } from '@core/models/surveys/survey';
import { TranslatePipe } from '@ngx-translate/core';
import dayjs from 'dayjs';

/** The span of a date answer in one line, in local time; whole days are the same everywhere. */
@Component({
  selector: 'app-date-time-text',
  imports: [TranslatePipe],
  template: '@let shown = text(); {{ shown.key | translate: shown.values }}',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class DateTimeTextComponent {
  readonly startTime = input.required<Date | null>();
  readonly endTime = input<Date | null>(null);
  readonly allDay = input(false);

  protected readonly text = computed(() => {
    const [startTime, endTime] = [this.startTime(), this.endTime()];
    const days = this.allDay() && startTime ? daysOfOption(startTime, endTime) : null;
    // An absent end becomes an invalid dayjs object, whose formatted text equals no real date.
    const [start, end] = days ? [days.first, days.last] : [dayjs(startTime), dayjs(endTime)];
    const [d1, d2] = [start, end].map((moment) => moment.format('D.M.YYYY'));
    const [t1, t2] = [start, end].map((moment) => moment.format('HH:mm'));
    // From 10:00 to 12:00 on 3.5.2024, d1 equals d2 and the form is sameDay. Without an end the
    // two differ, and the validity check tells this apart from a real second day and gives oneDay.
    const form = this.allDay()
      ? `allDay.${d1 === d2 ? 'oneDay' : 'twoDays'}`
      : `dateTime.${d1 === d2 ? 'sameDay' : end.isValid() ? 'twoDays' : 'oneDay'}`;
    return {
      key: `dashboard.surveys.dates.${form}`,
      values: { d1, d2, t1, t2, date: d1, time: t1, dayString: start.format('dddd') },
    };
  });
}

/** What an answer says: its text or its span of time. */
@Component({
  selector: 'app-answer-text',
  imports: [DateTimeTextComponent, TranslatePipe],
  template: `
    @let shown = answer();
    @if (shown.type === 'date') {
      <app-date-time-text [startTime]="shown.startTime" [endTime]="shown.endTime" [allDay]="shown.allday" />
    } @else {
      <bdi>{{ shown.answerText }}</bdi>
    }
    @if (showLimit() && shown.answerLimit; as limit) {
      <span> ({{ 'dashboard.surveys.surveyCreate.limit' | translate }}: {{ limit }})</span>
    }
  `,
  styles: 'span { color: var(--text-soft); }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class AnswerTextComponent {
  readonly answer = input.required<SurveyAnswer>();
  /**
   * A limit of null or 0 stays hidden even if this is set, because the template tests the number
   * as well.
   */
  readonly showLimit = input(false);
}
