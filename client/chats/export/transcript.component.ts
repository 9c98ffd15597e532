/*
 * Draws a list of messages for paper, a batch of rows at a time, so that a long list does not
 * block the page in one go. The number of drawn rows drives it all: the template cuts the list
 * there, an effect raises it until it covers the list, and the host is marked busy until then. The
 * print page waits for that mark to go.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  inject,
  input,
  linkedSignal,
  untracked,
} from '@angular/core';
import type { Chat } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { MessageBubbleComponent } from '../message-view/bubble/message-bubble.component';
import { QuotedMessagesService } from '../message-view/bubble/quoted-messages.service';
import { ChatMetaMessageComponent } from '../message-view/list/chat-meta-message.component';
import { DayLabelComponent } from '../message-view/list/day-label.component';
import { rowAt } from '../message-view/list/message-rows';

/** Drawing more at once would hold up the page. */
const ROWS_PER_TASK = 25;

/** Messages as they are printed: a plain list of all rows, busy until the last one is drawn. */
@Component({
  selector: 'app-transcript',
  imports: [ChatMetaMessageComponent, DayLabelComponent, MessageBubbleComponent, ProfileImageComponent],
  template: `
    @for (row of rows().slice(0, drawn()); track row.key) {
      <div>
        @if (row.startsDay) {
          <app-day-label [date]="row.message.time" [printMode]="true" />
        }
        @if (row.isEvent) {
          <app-chat-meta-message [message]="row.message" />
        } @else {
          <div
            class="message-row"
            [class.own-message]="row.message.ownMessage"
            [class.belongs-together]="row.belongsTogether"
          >
            <app-profile-image [user]="row.message.sender" [sizePx]="40" />
            <app-message-bubble
              [message]="row.message"
              [chat]="chat()"
              [belongsTogether]="row.belongsTogether"
              [printMode]="true"
            />
          </div>
        }
      </div>
    }
  `,
  styles: `
    :host {
      display: block;
      pointer-events: none;
      print-color-adjust: exact;
    }

    div {
      break-inside: avoid;
    }
  `,
  // Quotes of its own: those of the open chat are dropped when that chat is left.
  providers: [QuotedMessagesService],
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[attr.aria-busy]': 'drawn() < rows().length' },
})
export class TranscriptComponent {
  readonly chat = input.required<Chat>();
  /** Oldest first. */
  readonly messages = input.required<readonly Message[]>();

  /**
   * Worked out for the whole list at once; only the drawing is staged. The busy mark therefore
   * compares with the final number of rows from the start.
   */
  protected readonly rows = computed(() => this.messages().map((_, at, all) => rowAt(all, at, null)));
  /**
   * A new list starts again with the first batch. For 60 rows the count goes 25, 50, 75 and stops
   * there; slice() does not mind a count beyond the end.
   */
  protected readonly drawn = linkedSignal({ source: this.messages, computation: () => ROWS_PER_TASK });

  constructor() {
    const quotes = inject(QuotedMessagesService);
    effect(() => {
      const messages = this.messages();
      // Untracked, so that only a new list runs this again, not a signal that keep() may read.
      untracked(() => messages.forEach((message) => quotes.keep(message)));
    });
    effect((onCleanup) => {
      if (this.drawn() >= this.rows().length) return;
      // Raising the count runs this effect again, which sets the next timer. The cleanup drops a
      // pending timer when the list changes or the component goes, so two chains never run side by
      // side.
      const timer = setTimeout(() => this.drawn.update((count) => count + ROWS_PER_TASK));
      onCleanup(() => clearTimeout(timer));
    });
  }
}
