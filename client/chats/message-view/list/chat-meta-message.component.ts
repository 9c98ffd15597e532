import { ChangeDetectionStrategy, Component, computed, effect, inject, input, signal } from '@angular/core';
import { RouterLink } from '@angular/router';
import { EventsService } from '@api/calendar/events.service';
import { CalendarEvent } from '@core/models/calendar/calendar-event';
import { type Message, MessageKindEnum as Kind } from '@core/models/chats/message';
import { ApiError } from '@core/request/api-error';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import dayjs from 'dayjs';
import { TranslatePipe } from '@ngx-translate/core';

const TEXTS = 'dashboard.chats.chat.';

/** What happened, by the message's kind, and whether the line begins with who did it. */
const lines: Partial<Record<Kind, { text: string; named: boolean }>> = {
  [Kind.KeyResetted]: { text: 'chatMessage.keyResetted', named: true },
  [Kind.Left]: { text: 'chatMessage.leftMessage', named: true },
  [Kind.Joined]: { text: 'chatMessage.joinedMessage', named: true },
  [Kind.EventCreated]: { text: 'chatMessage.eventCreated', named: true },
  [Kind.Encrypted]: { text: 'encryptedMetaMessage', named: false },
  [Kind.NewSecretGenerated]: { text: 'newSecretGenerated', named: false },
  [Kind.CallStarted]: { text: 'callStart', named: true },
  [Kind.CallEnded]: { text: 'callEnded', named: true },
  [Kind.PollInvited]: { text: 'invitedToPoll', named: false },
};

/** A line that the chat itself writes. */
@Component({
  selector: 'app-chat-meta-message',
  imports: [FormatDatePipe, RouterLink, TranslatePipe],
  template: `
    @if (line(); as shown) {
      @if (shown.named) {
        <b
          ><bdi>{{ message().sender.firstName }} {{ message().sender.lastName }}</bdi></b
        >
      }
      {{ shown.key | translate }}
    }
    @if (event(); as created) {
      <br /><b
        ><bdi>{{ created.name }}</bdi></b
      >
      <br />{{ 'dashboard.calendar.eventDetail.from' | translate }}: {{ format(created.start) }} <br />{{
        'dashboard.calendar.eventDetail.to' | translate
      }}: {{ format(created.end) }}
    } @else if (deletedEvent()) {
      {{ 'calendar_channel_dialog_event_deleted_description' | translate }}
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
    :host {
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
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatMetaMessageComponent {
  readonly message = input.required<Message>();
  private readonly events = inject(EventsService);

  protected readonly event = signal<CalendarEvent | null>(null);
  protected readonly deletedEvent = signal(false);
  protected readonly line = computed(() => {
    const line = this.deletedEvent() ? undefined : lines[this.message().kind];
    return line && { key: TEXTS + line.text, named: line.named };
  });
  /** The event that was created, if this line is about one. */
  private readonly eventId = computed(() => {
    const { kind, activityId } = this.message();
    return kind === Kind.EventCreated ? activityId : null;
  });

  constructor() {
    effect((onCleanup) => {
      const id = this.eventId();
      if (id === null) return;
      const request = this.events.detail(id).subscribe((event) => {
        // A status means that the server answered and has no such event.
        if (event instanceof ApiError) this.deletedEvent.set(!!event.status);
        else this.event.set(new CalendarEvent().deserialize(event));
      });
      onCleanup(() => request.unsubscribe());
    });
  }

  protected format(seconds: number): string {
    return dayjs.unix(seconds).format('HH:mm dddd, DD.MM.YYYY');
  }
}
