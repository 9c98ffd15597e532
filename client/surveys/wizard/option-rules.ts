/*
 * Checks the raw fields of the option dialog and turns them into a SurveyAnswer. The text or the
 * times come before the limit, and the first broken rule ends the check.
 */
import { SurveyAnswer, SurveyAnswerType } from '@core/models/surveys/survey';
import dayjs from 'dayjs';

/** What the dialog of an option holds. */
export interface OptionFields {
  text: string;
  allDay: boolean;
  start: Date | null;
  end: Date | null;
  limit: string;
}

/** The option, or the translation key of the first rule that it breaks. */
export function verifyAnswerModel(
  type: SurveyAnswerType,
  { text, allDay, start, end, limit }: OptionFields,
): SurveyAnswer | string {
  const answer = Object.assign(new SurveyAnswer(), { type });
  if (type === SurveyAnswerType.Text) {
    if (!text.trim()) return 'dashboard.surveys.surveyCreate.verify.noOptionName';
    answer.answerText = text;
  } else {
    if (!start) return 'dashboard.surveys.surveyCreate.verify.noStartTime';
    const startTime = allDay ? dayjs(start).startOf('day').toDate() : start;
    const endTime = allDay && end ? dayjs(end).endOf('day').toDate() : end;
    // An end must lie after the start. Without an end only an all-day option is refused, so 10:00
    // with an open end passes.
    if (endTime ? startTime >= endTime : allDay)
      return 'dashboard.surveys.surveyCreate.verify.wrongTimeRange';
    Object.assign(answer, { startTime, endTime, allday: allDay });
  }
  // The pattern refuses ' 3', '1.5' and '-1', the comparison '0'. Fifteen digits still fit a
  // number exactly.
  if (limit && !(/^\d{1,15}$/.test(limit) && Number(limit) >= 1))
    return 'dashboard.surveys.surveyCreate.verify.wrongAnswerLimit';
  answer.answerLimit = limit ? Number(limit) : null;
  return answer;
}
