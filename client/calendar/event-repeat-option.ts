/*
 * Reads an event's repeat rhythm, with `None` for an empty or absent value.
 */
import { EventRepeatOption } from '@base/protocol/states';
import type { CalendarEvent } from '@core/models/calendar/calendar-event';
export { EventRepeatOption } from '@base/protocol/states';

export const repeatOf = ({ repeat }: CalendarEvent): EventRepeatOption =>
  (repeat as EventRepeatOption) || EventRepeatOption.None;
