/*
 * Binds an event to a button: its name becomes label and tooltip, its type a data attribute for
 * the styles, and its time the description. The pending state sets both a class and a part of the
 * description, so look and words agree. A click opens nothing by itself but is passed on through
 * the subject of the actions service.
 */
import { computed, Directive, ElementRef, inject, input } from '@angular/core';
import { EventsService } from '@api/calendar/events.service';
import { daysOfEvent } from '@base/event-days';
import type { CalendarEvent } from '@core/models/calendar/calendar-event';
import { TranslateService } from '@ngx-translate/core';
import dayjs from 'dayjs';
import { EventActionsService } from '../page/event-actions.service';

const UNANSWERED = 'dashboard.calendar.eventDetail.eventParticipantsList.open';

/** A button that stands for an event and opens its detail. Its colours are in kinds.css. */
@Directive({
  selector: 'button[appEventEntry]',
  host: {
    type: 'button',
    'aria-haspopup': 'dialog',
    '[attr.aria-label]': 'appEventEntry().name',
    '[attr.aria-description]': 'description()',
    '[title]': 'appEventEntry().name',
    '[attr.data-kind]': 'appEventEntry().type',
    '[class.pending]': 'isPending()',
    '(click)': 'pick()',
  },
})
export class EventEntryDirective {
  readonly appEventEntry = input.required<CalendarEvent>();
  private readonly api = inject(EventsService);
  private readonly actions = inject(EventActionsService);
  private readonly anchor = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  private readonly texts = inject(TranslateService);

  protected readonly isPending = computed(() => this.api.userHasResponseOptions(this.appEventEntry()));
  /** Says what others see by the entry's place and look. */
  protected readonly description = computed(() => {
    const time = this.time();
    return this.isPending() ? `${time}, ${this.texts.instant(UNANSWERED) as string}` : time;
  });

  protected pick(): void {
    // The button goes along with the event, so that a listener knows which element was clicked.
    this.actions.picked$.next({ event: this.appEventEntry(), anchor: this.anchor });
  }

  /**
   * Reads the input signal, so the description that calls it follows a new event.
   */
  private time(): string {
    const event = this.appEventEntry();
    if (event.allDay) return this.texts.instant('dashboard.calendar.eventDetail.allDay') as string;
    const { first, last } = daysOfEvent(event);
    // Without a unit, isSame compares exact moments. If they match, the result is like "09:00 –
    // 10:30", otherwise both ends carry their day, like "3 June 22:00 – 4 June 06:00".
    const format = first.isSame(last) ? 'HH:mm' : 'D MMMM HH:mm';
    return [event.start, event.end].map((seconds) => dayjs.unix(seconds).format(format)).join(' – ');
  }
}
