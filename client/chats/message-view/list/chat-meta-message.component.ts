/*
 * Draws a line about something that happened in a chat: a text chosen by the message's kind, with
 * the sender's name before it where the table asks for it, and the time after it. All of it is
 * derived from the message input by computed signals. For a created event, its id leads to a
 * shared signal of AnnouncedEventsService, so the line changes by itself once the event is loaded,
 * edited or deleted. A kind without an entry in the table hides the whole host element.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input, untracked } from '@angular/core';
import { RouterLink } from '@angular/router';
import { EventsService } from '@api/calendar/events.service';
import { localTimesOf } from '@base/event-days';
import { type Message, MessageKindEnum as Kind } from '@core/models/chats/message';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import { TranslatePipe } from '@ngx-translate/core';
import { AnnouncedEventsService } from './announced-events.service';

/**
 * Goes before the text of each table entry: 'callStart' is looked up as
 * 'dashboard.chats.chat.callStart'. Other keys in the template are written out in full.
 */
const TEXTS = 'dashboard.chats.chat.';
const DATE_FORMAT = 'HH:mm dddd, DD.MM.YYYY';

/**
 * The table of these is checked to have an entry for each kind but Message, yet is typed as
 * partial, so a lookup may still give undefined.
 */
interface Line {
  text: string;
  /** It begins with who did it. */
  named: boolean;
}

/** What happened, by the message's kind. */
const lines: Partial<Record<Kind, Line>> = {
  [Kind.KeyResetted]: { text: 'chatMessage.keyResetted', named: true },
  [Kind.Left]: { text: 'chatMessage.leftMessage', named: true },
  [Kind.Joined]: { text: 'chatMessage.joinedMessage', named: true },
  [Kind.EventCreated]: { text: 'chatMessage.eventCreated', named: true },
  [Kind.Encrypted]: { text: 'encryptedMetaMessage', named: false },
  [Kind.NewSecretGenerated]: { text: 'newSecretGenerated', named: false },
  [Kind.CallStarted]: { text: 'callStart', named: true },
  [Kind.CallEnded]: { text: 'callEnded', named: true },
  [Kind.PollInvited]: { text: 'invitedToPoll', named: false },
} satisfies Record<Exclude<Kind, Kind.Message>, Line>;

/** A line that the chat itself writes. */
@Component({
  selector: 'app-chat-meta-message',
  imports: [FormatDatePipe, RouterLink, TranslatePipe],
  template: `
    @if (deletedEvent()) {
      {{ 'calendar_channel_dialog_event_deleted_description' | translate }}
    } @else if (line(); as shown) {
      @if (shown.named) {
        <b
          ><bdi>{{ message().sender.firstName }} {{ message().sender.lastName }}</bdi></b
        >
      }
      {{ texts + shown.text | translate }}
    }
    @if (eventId() !== null && !deletedEvent()) {
      <!-- Its lines stand before the event is known, so that the chat does not jump. -->
      @let created = event();
      <b class="event-name cut" [title]="created?.name ?? ''"
        ><bdi>{{ created?.name }}</bdi></b
      >
      <div>{{ 'dashboard.calendar.eventDetail.from' | translate }}: {{ created?.start }}</div>
      <div>{{ 'dashboard.calendar.eventDetail.to' | translate }}: {{ created?.end }}</div>
      <a
        class="link"
        [class.waiting]="!created"
        [routerLink]="created && ['/calendar/daily', created.dayDate]"
        (click)="events.soughtId.set(eventId())"
        >{{ 'dashboard.chats.sidebar.chatNotifications.poll.show' | translate }}</a
      >
    }
    @if (message().kind === 'poll_invited') {
      <br /><a class="link" routerLink="/surveys" [queryParams]="{ surveyDetailId: message().activityId }">{{
        'dashboard.chats.sidebar.chatNotifications.poll.show' | translate
      }}</a
      >&ngsp;
    }
    <time>{{ message().time | formatDate: 'HH:mm' }}</time>
  `,
  styles: `
    :host(:not([hidden])) {
      display: block;
      width: fit-content;
      max-width: 80%;
      margin: var(--space-3) auto 0;
      padding: var(--space-1) var(--space-3);
      border-radius: var(--radius-xl);
      background: var(--sunken);
      color: var(--text-soft);
      font: var(--type-meta);
      text-align: center;
      overflow-wrap: anywhere;
    }
    .event-name {
      display: block;
      height: 1lh;
    }
    .link {
      margin-inline-end: var(--space-1);
      font: inherit;
    }
    .waiting {
      visibility: hidden;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[hidden]': '!line()' },
})
export class ChatMetaMessageComponent {
  readonly message = input.required<Message>();
  private readonly announcedEvents = inject(AnnouncedEventsService);
  /**
   * The link's route holds only the day, so its click leaves the id of the event in soughtId.
   */
  protected readonly events = inject(EventsService);

  /** The event that was created, if this line is about one. */
  protected readonly eventId = computed(() => {
    // A poll's line keeps the id of its survey in the same activityId, so without the check of the
    // kind it would be asked for as a calendar event.
    const { kind, activityId } = this.message();
    return kind === Kind.EventCreated ? activityId : null;
  });
  /**
   * Holds the service's signal, not its value. Asking for it may start a request and read other
   * signals; untracked keeps those from becoming dependencies, so the service is asked again only
   * when the id changes.
   */
  private readonly announced = computed(() => {
    const id = this.eventId();
    return id === null ? null : untracked(() => this.announcedEvents.get(id));
  });
  /**
   * The first call gives the signal, the second its value. A line about no event has no signal,
   * which yields undefined and so false.
   */
  protected readonly deletedEvent = computed(() => this.announced()?.() === 'deleted');
  /**
   * Null while the event is unknown and also once it is deleted; the template tells the two apart
   * by deletedEvent. The text and the link's day come from the same start, so they name the same
   * day.
   */
  protected readonly event = computed(() => {
    const event = this.announced()?.();
    if (!event || event === 'deleted') return null;
    const { start, end } = localTimesOf(event);
    return {
      name: event.name,
      start: start.format(DATE_FORMAT),
      end: end.format(DATE_FORMAT),
      dayDate: start.format('YYYY-MM-DD'),
    };
  });
  /** None for a kind that only newer servers know. */
  protected readonly line = computed(() => lines[this.message().kind]);
  /**
   * A template reaches members of its class only, not constants of the module.
   */
  protected readonly texts = TEXTS;
}
