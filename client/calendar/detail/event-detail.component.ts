/*
 * Lays out an event's place, time, repetition, description and channels, with the participants
 * below. All-day events show calendar days from daysOfEvent, while others show their start and end
 * with the clock time. The repetition block appears for a series, and its last day only if the
 * series has an end. Channels are listed for events of the channel type that have channel invites.
 */
import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';
import { daysOfEvent, lastDayOfSeries } from '@base/event-days';
import { type CalendarEvent, isSeries } from '@core/models/calendar/calendar-event';
import { IconComponent } from '@kit/icon/icon.component';
import { DisplayTextPipe } from '@kit/text/display-text.pipe';
import { LinkifyDirective } from '@kit/text/linkify.directive';
import { TranslatePipe } from '@ngx-translate/core';
import dayjs, { type Dayjs } from 'dayjs';
import { ChannelLabelComponent } from '../channel-label.component';
import { EventParticipantsListComponent } from './event-participants-list.component';

/**
 * Shared by days and times so that both read alike: 13 May 2024 becomes "Monday, 13.05.2024", with
 * the weekday in dayjs's current language.
 */
const DAY_FORMAT = 'dddd, DD.MM.YYYY';
const nameDay = (day: Dayjs): string => day.format(DAY_FORMAT);

/** Where and when an event is, what it is about, and who takes part. */
@Component({
  selector: 'app-event-detail',
  imports: [
    ChannelLabelComponent,
    DisplayTextPipe,
    EventParticipantsListComponent,
    IconComponent,
    LinkifyDirective,
    TranslatePipe,
  ],
  template: `
    @let shown = event();
    <div class="facts">
      @if (shown.location) {
        <div class="place">
          <app-icon icon="location" /><bdi [appLinkify]="shown.location | displayText"></bdi>
        </div>
      }
      <dl>
        @if (shown.allDay) {
          <dt>{{ 'dashboard.calendar.eventDetail.allDay' | translate }}:</dt>
          <dd>{{ days() }}</dd>
        } @else {
          <dt>{{ 'dashboard.calendar.eventDetail.from' | translate }}:</dt>
          <dd>{{ format(shown.start) }}</dd>
          <dt>{{ 'dashboard.calendar.eventDetail.to' | translate }}:</dt>
          <dd>{{ format(shown.end) }}</dd>
        }
      </dl>
      @if (isSeries(shown)) {
        <dl>
          <dt>{{ 'dashboard.calendar.eventForm.placeholder.repeat' | translate }}</dt>
          <dd>{{ 'dashboard.calendar.eventForm.repeatOptions.' + shown.repeat | translate }}</dd>
          @if (lastDay(); as day) {
            <dt>{{ 'dashboard.calendar.eventForm.placeholder.repeatUntil' | translate }}</dt>
            <dd>{{ day }}</dd>
          }
        </dl>
      }
      @if (shown.description) {
        <p dir="auto" [appLinkify]="shown.description | displayText"></p>
      }
      @if (shown.type === 'channel' && shown.channelInvites.length) {
        <b>{{ 'dashboard.calendar.eventDetail.channel' | translate }}:</b>
        @for (channel of shown.channelInvites; track channel.id) {
          <app-channel-label [channel]="channel" />
        }
      }
    </div>
    <app-event-participants-list [event]="shown" />
  `,
  styles: `
    .facts {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: var(--space-2);
      padding: 0 var(--space-4) var(--space-3);
      overflow-wrap: anywhere;
      user-select: text;
    }
    .place {
      display: flex;
      align-items: center;
      gap: var(--space-2);
    }
    app-icon {
      width: 16px;
      height: 16px;
    }
    dl {
      display: grid;
      grid-template-columns: max-content 1fr;
      gap: 2px var(--space-2);
    }
    dt {
      color: var(--text-faint);
    }
    p {
      color: var(--text-soft);
      white-space: pre-wrap;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class EventDetailComponent {
  readonly event = input.required<CalendarEvent>();
  /**
   * Makes the imported function callable from the template.
   */
  protected readonly isSeries = isSeries;
  /**
   * Names a single day once and a longer span by both ends: "Monday, 13.05.2024" or "Monday,
   * 13.05.2024 – Tuesday, 14.05.2024". isSame without a unit compares to the millisecond, so this
   * relies on daysOfEvent giving the same instant for both ends of a one-day event.
   */
  protected readonly days = computed(() => {
    const { first, last } = daysOfEvent(this.event());
    return (first.isSame(last) ? [first] : [first, last]).map(nameDay).join(' – ');
  });
  /**
   * A series without an end passes its empty repeatEnd through, and the template then leaves out
   * the row. The all-day flag goes along because lastDayOfSeries needs it to tell which day the
   * stored moment means.
   */
  protected readonly lastDay = computed(() => {
    const { repeatEnd, allDay } = this.event();
    return repeatEnd && nameDay(lastDayOfSeries(repeatEnd, allDay));
  });

  /**
   * Takes seconds, as events store them, and shows them in the viewer's time zone with the time
   * first, as in "09:05 Monday, 13.05.2024". Passing milliseconds would give a date far in the
   * future.
   */
  protected format(seconds: number): string {
    return dayjs.unix(seconds).format(`HH:mm ${DAY_FORMAT}`);
  }
}
