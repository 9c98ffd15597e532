/*
 * Opens a panel beside the calendar entry that was picked and fills it with that event's header,
 * details and answer buttons. A pick arrives through `picked$` and is kept only as an occurrence
 * key; the event on show is looked up by that key in `events`, so a reloaded list refreshes the
 * panel without another click. When the lookup finds nothing any more, an effect closes the panel.
 * Edit, delete and respond close it first and then hand the event to EventActionsService.
 */
import type { ConnectedPosition } from '@angular/cdk/overlay';
import {
  ChangeDetectionStrategy,
  ChangeDetectorRef,
  Component,
  computed,
  effect,
  inject,
  input,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { EventInviteStatus } from '@api/calendar/event-response.service';
import type { CalendarEvent } from '@core/models/calendar/calendar-event';
import { PopoverComponent } from '@kit/popover/popover.component';
import { first } from 'rxjs';
import { occurrenceKey } from '../calendar-dates';
import { EventActionsService } from '../page/event-actions.service';
import { EventDetailHeaderComponent } from './event-detail-header.component';
import { EventDetailComponent } from './event-detail.component';
import { EventResponseComponent } from './event-response.component';

/**
 * In order of preference: the panel starts at the entry's end edge or, if it does not fit there,
 * ends at its start edge, vertically centred both times.
 */
const besideEntry: ConnectedPosition[] = [
  { originX: 'end', originY: 'center', overlayX: 'start', overlayY: 'center' },
  { originX: 'start', originY: 'center', overlayX: 'end', overlayY: 'center' },
];

/** Shows the details of the event that was clicked. It closes when the event moves, or is no longer shown. */
@Component({
  selector: 'app-event-popover',
  imports: [EventDetailComponent, EventDetailHeaderComponent, EventResponseComponent, PopoverComponent],
  template: `
    <app-popover [position]="position">
      @if (event(); as shown) {
        <div>
          <app-event-detail-header
            [event]="shown"
            (edit)="onEdit($event)"
            (delete)="onDelete($event)"
            (accept)="onRespond($event, answers.Accepted)"
            (decline)="onRespond($event, answers.Declined)"
          />
          <app-event-detail [event]="shown" />
          <app-event-response [event]="shown" (respond)="onRespond(shown, $event)" />
        </div>
      }
    </app-popover>
  `,
  styles: 'div { width: 270px; font: var(--type-note); }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class EventPopoverComponent {
  readonly events = input.required<readonly CalendarEvent[]>();
  private readonly actions = inject(EventActionsService);
  private readonly changes = inject(ChangeDetectorRef);

  protected readonly position = besideEntry;
  protected readonly answers = EventInviteStatus;
  private readonly popover = viewChild.required(PopoverComponent);
  private readonly key = signal<string | null>(null);
  /**
   * Undefined both while nothing is picked and when the picked occurrence has left the list; the
   * effect below tells the two apart by the key.
   */
  protected readonly event = computed(() => {
    const key = this.key();
    return key === null ? undefined : this.events().find((event) => occurrenceKey(event) === key);
  });

  constructor() {
    this.actions.picked$
      .pipe(takeUntilDestroyed())
      .subscribe(({ event, anchor }) => this.open(event, anchor));
    // `untracked` keeps signals that are read inside `close` from becoming triggers of this
    // effect.
    effect(() => {
      if (this.key() !== null && !this.event()) untracked(() => this.popover().close());
    });
  }

  /**
   * Closing resets the key and so empties `event()`; the argument still holds the event for the
   * call that follows.
   */
  protected onEdit(event: CalendarEvent): void {
    this.popover().close();
    void this.actions.edit(event);
  }

  protected onDelete(event: CalendarEvent): void {
    this.popover().close();
    void this.actions.delete(event);
  }

  protected onRespond(event: CalendarEvent, status: EventInviteStatus): void {
    this.popover().close();
    void this.actions.respond(event, status);
  }

  private open(event: CalendarEvent, anchor: HTMLElement): void {
    const popover = this.popover();
    // Has to come before the new key is set: the handler that ends the former opening sets the key
    // to null and would wipe it.
    popover.close();
    this.key.set(occurrenceKey(event));
    // The panel is placed by the size of its content.
    this.changes.detectChanges();
    popover.open(anchor);
    anchor.classList.add('open');
    // `first` ends the subscription at the first false, so each opening takes the mark off its own
    // anchor.
    popover.open$.pipe(first((isOpen) => !isOpen)).subscribe(() => {
      anchor.classList.remove('open');
      this.key.set(null);
    });
  }
}
