/*
 * Draws the two answer buttons for an invitation and emits the chosen status; sending the answer
 * is left to the parent. Whether the buttons appear is asked of EventsService for the bound event,
 * and without an answer to give the host stays empty.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input, output } from '@angular/core';
import { EventInviteStatus } from '@api/calendar/event-response.service';
import { EventsService } from '@api/calendar/events.service';
import type { CalendarEvent } from '@core/models/calendar/calendar-event';
import { IconComponent } from '@kit/icon/icon.component';
import { TranslatePipe } from '@ngx-translate/core';

/** Decline and Accept, while the user's invitation is open. */
@Component({
  selector: 'app-event-response',
  imports: [IconComponent, TranslatePipe],
  template: `
    @if (showResponseOptions()) {
      <button type="button" class="decline" (click)="respond.emit(answers.Declined)">
        <app-icon icon="exitCircle" />{{ 'dashboard.calendar.eventDetail.decline' | translate }}
      </button>
      <button type="button" class="accept" (click)="respond.emit(answers.Accepted)">
        <app-icon icon="checkCircle" />{{ 'dashboard.calendar.eventDetail.accept' | translate }}
      </button>
    }
  `,
  styles: `
    :host {
      display: flex;
    }
    button {
      flex: 1 1 0;
      display: flex;
      align-items: center;
      justify-content: center;
      gap: var(--space-2);
      height: 48px;
      border-block-start: 1px solid var(--line);
      font: var(--type-label);
      outline-offset: -2px;
    }
    button:hover {
      background: var(--hover);
    }
    app-icon {
      width: 20px;
      height: 20px;
    }
    .decline {
      --icon-ink: var(--danger);
    }
    .accept {
      border-inline-start: 1px solid var(--line);
      --icon-ink: var(--success-text);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class EventResponseComponent {
  readonly event = input.required<CalendarEvent>();
  /**
   * Carries the status alone. The parent knows which event it has bound and pairs the two, as the
   * event popover does with `onRespond(shown, $event)`.
   */
  readonly respond = output<EventInviteStatus>();
  private readonly api = inject(EventsService);

  /**
   * Puts the enum within reach of the template, which sees only members of the class.
   */
  protected readonly answers = EventInviteStatus;
  /**
   * Evaluated again when another event object is bound. A change made inside the same object does
   * not count as a new input value.
   */
  protected readonly showResponseOptions = computed(() => this.api.userHasResponseOptions(this.event()));
}
