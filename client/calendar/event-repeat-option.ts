import { EventRepeatOption } from '@base/protocol/states';
import type { CalendarEvent } from '@core/models/calendar/calendar-event';
export { EventRepeatOption } from '@base/protocol/states';

export const repeatOf = ({ repeat }: CalendarEvent): EventRepeatOption =>
  (repeat as EventRepeatOption) || EventRepeatOption.None;

/** Only the server knows the dates of a series. */
export const isSeries = (event: CalendarEvent): boolean => repeatOf(event) !== EventRepeatOption.None;
