import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  type ElementRef,
  afterNextRender,
  afterRenderEffect,
  computed,
  inject,
  input,
  linkedSignal,
  model,
  output,
  signal,
  untracked,
  viewChild,
  viewChildren,
} from '@angular/core';
import { whenIdle } from '@base/when-idle';
import type { Chat } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import { PerformanceMonitorService, TrackedInteraction } from '@core/services/performance-monitor.service';
import { IconComponent } from '@kit/icon/icon.component';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TranslatePipe } from '@ngx-translate/core';
import { ChatMessageComponent } from '../bubble/chat-message.component';
import { messageKey } from '../history/loaded-messages';
import { ChatMetaMessageComponent } from './chat-meta-message.component';
import { DayLabelComponent } from './day-label.component';
import { estimateHeight, rowAt } from './message-rows';
import { NewMessagesLabelComponent } from './new-messages-label.component';
import { ReadingPlace } from './reading-place';
import { type RowRange, covers, follow, heightOf, rowsBetween, sizeOf } from './row-window';

/** Drawn at first, before anything could be measured: about a screenful. */
const FIRST_ROWS = 14;
const BOTTOM_ZONE = 30;
const BUTTON_ZONE = 80;
/** Room above a message that the list was moved to. */
const LEAD = 100;
/** Where the floating label lies. */
const LABEL_ZONE = 40;
const HIGHLIGHT_MS = 3000;

/**
 * Draws the part of a long list of messages that is near the screen. The scroller counts from its end (see its styles),
 * so that older messages never move what is on the screen; whatever else would move it, the reading place evens out.
 */
@Component({
  selector: 'app-chat-scroller',
  imports: [
    ChatMessageComponent,
    ChatMetaMessageComponent,
    DayLabelComponent,
    IconComponent,
    NewMessagesLabelComponent,
    RovingListDirective,
    TranslatePipe,
    SpinnerComponent,
  ],
  templateUrl: './chat-scroller.component.html',
  styleUrl: './chat-scroller.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatScrollerComponent {
  /** None for the messages of a broadcast list. */
  readonly chat = input<Chat | null>(null);
  readonly isBroadcast = input(false);
  /** Oldest first; a new list on every change. */
  readonly messages = input.required<readonly Message[]>();
  /** The oldest message that was unread when the chat was opened. */
  readonly firstUnread = input<Message | null>(null);
  readonly loadedNewestMessage = input(true);
  readonly loadedOldestMessage = input(false);
  readonly isLoading = input(false);
  /** Id of the message before which others are still on their way. */
  readonly missingBefore = input<number | null>(null);
  readonly selectMode = input(false);
  readonly selectedMessage = input<Message | null>(null);
  /** A message arrived that the user may not have seen. */
  readonly hasNewMessages = model(false);
  /** Id of a message to go to as soon as it is in the list. */
  readonly searchedMsgIndex = model<number | null>(null);
  /** The beginning or the end of the list is near; said again until more is there. */
  readonly scrolledTop = output<void>();
  readonly scrolledBottom = output<void>();
  readonly jumpToBottom = output<void>();
  readonly onOpenPreview = output<Message>();
  readonly onAnswer = output<Message>();
  readonly onResend = output<Message>();
  readonly onDiscard = output<Message>();
  private readonly performance = inject(PerformanceMonitorService);

  private readonly scroller = viewChild.required<ElementRef<HTMLElement>>('scroller');
  private readonly content = viewChild.required<ElementRef<HTMLElement>>('content');
  private readonly rowElements = viewChildren<ElementRef<HTMLElement>>('row');

  /** By message key, also of rows that are not drawn any more. */
  private readonly heights = new Map<string | number, number>();
  /** The same for the whole list, in its order; kept up to date by `measure`. */
  private readonly allHeights = computed(() =>
    this.messages().map((message) => this.heights.get(messageKey(message)) ?? estimateHeight(message)),
  );
  private readonly range = linkedSignal<readonly Message[], RowRange>({
    source: this.messages,
    computation: (messages, previous) => this.rangeFor(messages, previous),
  });
  protected readonly rows = computed(() => {
    const messages = this.messages();
    const { start, end } = this.range();
    const rows = [];
    for (let at = start; at < end; at++) rows.push(rowAt(messages, at, this.firstUnread()));
    return rows;
  });
  protected readonly gaps = computed(() => {
    const { start, end } = this.range();
    const heights = this.allHeights();
    return { before: heightOf(heights, 0, start), after: heightOf(heights, end, heights.length) };
  });
  protected readonly hoverDate = signal<Date | null>(null);
  protected readonly showScrollBottomButton = signal(false);
  protected readonly highlighted = signal<number | null>(null);

  private place!: ReadingPlace;
  /** The end of the list stays in sight whatever comes. */
  private followsEnd = true;
  /** Nothing of this list was shown yet. */
  private isOpening = true;
  private isPainted = false;
  private isGone = false;
  private highlightTimer?: ReturnType<typeof setTimeout>;

  constructor() {
    const observer = new ResizeObserver(() => this.settle());
    afterNextRender(() => {
      const scroller = this.scroller().nativeElement;
      this.place = new ReadingPlace(scroller, () => this.rowElements().map((row) => row.nativeElement));
      observer.observe(scroller);
      observer.observe(this.content().nativeElement);
    });
    afterRenderEffect(() => {
      this.rows();
      this.searchedMsgIndex();
      untracked(() => this.settle());
    });
    inject(DestroyRef).onDestroy(() => {
      this.isGone = true;
      observer.disconnect();
      clearTimeout(this.highlightTimer);
    });
  }

  scrollToBottom(): void {
    this.followsEnd = true;
    const end = this.endRange(this.messages());
    // Rows that are drawn already stay.
    if (!covers(this.range(), end)) this.range.set(end);
    this.scroller().nativeElement.scrollTop = 0;
  }

  protected onScroll(): void {
    this.followsEnd = this.isAtEnd() && this.loadedNewestMessage();
    this.place.note();
    this.drawWhatIsNear();
    this.tellPosition();
  }

  protected goToBottom({ currentTarget }: Event): void {
    // The button is about to go.
    if (currentTarget === document.activeElement) this.scroller().nativeElement.focus();
    if (this.loadedNewestMessage()) this.scrollToBottom();
    else this.jumpToBottom.emit();
  }

  /** Runs after everything that may have moved the rows, before the browser paints them. */
  private settle(): void {
    if (!this.place || !this.messages().length) return;
    this.measure();
    const target = this.findTarget();
    if (target && !this.moveTo(target)) return;
    if (!target && this.followsEnd) this.scroller().nativeElement.scrollTop = 0;
    else if (!target) this.place.restore();
    this.drawWhatIsNear();
    this.tellPosition();
    this.drawReserveLater();
  }

  private drawReserveLater(): void {
    if (this.isPainted) return;
    // A timer begun in a frame runs after that frame was painted.
    requestAnimationFrame(() =>
      setTimeout(() => {
        if (this.isPainted || this.isGone) return;
        this.isPainted = true;
        const chat = this.chat();
        if (chat) this.performance.endTrackingInteraction(TrackedInteraction.OpenChat, chat.id);
        // Rows out of sight are the most work of all; the user's first keys and what is in sight go before them.
        whenIdle(() => !this.isGone && this.drawWhatIsNear());
      }),
    );
  }

  private measure(): void {
    const all = this.allHeights();
    const { start } = this.range();
    this.rowElements().forEach(({ nativeElement: row }, at) => {
      const message = this.rows()[at]?.message;
      if (!message) return;
      const { height } = row.getBoundingClientRect();
      this.heights.set(messageKey(message), height);
      all[start + at] = height;
    });
  }

  /** A searched message, or at first what is unread. */
  private findTarget(): Message | null {
    const searched = this.searchedMsgIndex();
    const unread = this.isOpening ? this.firstUnread() : null;
    this.isOpening = false;
    return searched ? (this.messages().find(({ id }) => id === searched) ?? null) : unread;
  }

  /** False when the message must be drawn first. */
  private moveTo(target: Message): boolean {
    const key = String(messageKey(target));
    const row = this.rowElements().find(({ nativeElement }) => nativeElement.dataset['key'] === key);
    if (!row) {
      const at = this.messages().indexOf(target);
      this.isOpening = true;
      this.range.set(this.clamp({ start: at - FIRST_ROWS, end: at + FIRST_ROWS }));
      return false;
    }
    this.place.moveTo(row.nativeElement, LEAD);
    this.followsEnd = this.isAtEnd() && this.loadedNewestMessage();
    if (target.id === this.searchedMsgIndex()) this.highlight(target.id);
    return true;
  }

  private highlight(id: number): void {
    this.searchedMsgIndex.set(null);
    this.highlighted.set(id);
    clearTimeout(this.highlightTimer);
    this.highlightTimer = setTimeout(() => this.highlighted.set(null), HIGHLIGHT_MS);
  }

  /**
   * Keeps a screenful of rows ready on both sides, and moves the drawn part only when half of it is used up. A list
   * that was just opened first shows what is in sight.
   */
  private drawWhatIsNear(): void {
    const { scrollTop, clientHeight } = this.scroller().nativeElement;
    const heights = this.allHeights();
    const near = (margin: number) =>
      rowsBetween(heights, -scrollTop - margin, -scrollTop + clientHeight + margin);
    const reserve = this.isPainted ? clientHeight : 0;
    const wanted = near(reserve * 1.5);
    // Messages that arrive one by one would else pile up.
    const hasPiledUp = sizeOf(this.range()) > 2 * sizeOf(wanted) + FIRST_ROWS;
    if (hasPiledUp || !covers(this.range(), near(reserve / 2))) this.range.set(wanted);
  }

  private tellPosition(): void {
    const { scrollTop, clientHeight, scrollHeight } = this.scroller().nativeElement;
    if (this.isAtEnd()) {
      if (this.loadedNewestMessage()) this.hasNewMessages.set(false);
      else this.scrolledBottom.emit();
    }
    this.showScrollBottomButton.set(-scrollTop > BUTTON_ZONE || this.hasNewMessages());
    const toTop = scrollHeight + scrollTop - clientHeight;
    if (toTop < clientHeight && !this.loadedOldestMessage()) this.scrolledTop.emit();
    this.hoverDate.set(this.findHoverDate(toTop > 0));
  }

  /** The day at the upper edge, unless a label of the list stands there or there is only one day. */
  private findHoverDate(isScrolledDown: boolean): Date | null {
    const messages = this.messages();
    const isOneDay = messages[0].dayMicroTime === messages.at(-1)!.dayMicroTime;
    if (!isScrolledDown || isOneDay) return null;
    const { top } = this.scroller().nativeElement.getBoundingClientRect();
    const places = this.rowElements().map((row) => row.nativeElement.getBoundingClientRect());
    const first = places.findIndex(({ bottom }) => bottom > top);
    const rows = this.rows();
    const isLabelThere = places.some(
      (place, at) => rows[at]?.startsDay && place.top > top - LABEL_ZONE / 2 && place.top < top + LABEL_ZONE,
    );
    return isLabelThere ? null : (rows[first]?.message.time ?? null);
  }

  private isAtEnd(): boolean {
    return -this.scroller().nativeElement.scrollTop <= BOTTOM_ZONE;
  }

  private rangeFor(
    messages: readonly Message[],
    previous?: { source: readonly Message[]; value: RowRange },
  ): RowRange {
    const kept = previous && follow(previous.value, previous.source, messages, messageKey);
    if (!kept) {
      this.isPainted = false;
      this.isOpening = true;
      this.followsEnd = true;
      return this.endRange(messages);
    }
    const most = sizeOf(previous.value) + FIRST_ROWS;
    // Thousands of missed messages may have come between two drawn rows.
    if (!this.followsEnd) return { start: kept.start, end: Math.min(kept.end, kept.start + most) };
    const grown = { start: kept.start, end: messages.length };
    if (sizeOf(grown) <= most) return grown;
    // Only the last of many new messages come into sight, and they show before the rows above them are drawn.
    this.isPainted = false;
    return this.endRange(messages);
  }

  private endRange = (messages: readonly Message[]): RowRange => ({
    start: Math.max(messages.length - FIRST_ROWS, 0),
    end: messages.length,
  });

  private clamp({ start, end }: RowRange): RowRange {
    return { start: Math.max(start, 0), end: Math.min(end, this.messages().length) };
  }
}
