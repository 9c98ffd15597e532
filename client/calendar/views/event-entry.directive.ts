import { computed, Directive, ElementRef, inject, input } from '@angular/core';
import { EventsService } from '@api/calendar/events.service';
import type { CalendarEvent } from '@core/models/calendar/calendar-event';
import { EventActionsService } from '../page/event-actions.service';

/** A button that stands for an event and opens its detail. Its colours are in kinds.css. */
@Directive({
  selector: 'button[appEventEntry]',
  host: {
    type: 'button',
    'aria-haspopup': 'dialog',
    '[attr.aria-label]': 'appEventEntry().name',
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

  protected readonly isPending = computed(() => this.api.userHasResponseOptions(this.appEventEntry()));

  protected pick(): void {
    this.actions.picked$.next({ event: this.appEventEntry(), anchor: this.anchor });
  }
}
