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
import { dialogCount } from '@kit/overlay/modal-layers';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TranslatePipe } from '@ngx-translate/core';
import { ChatMessageComponent } from '../bubble/chat-message.component';
import { contentId } from '../bubble/message-content';
import { messageKey } from '../history/loaded-messages';
import type { Sight } from '../history/open-chat';
import { ChatMetaMessageComponent } from './chat-meta-message.component';
import { DayLabelComponent } from './day-label.component';
import { type ListView, FIRST_ROWS, nextView, rowsAround } from './list-view';
import { type MessageRow, dayOf, rowAt } from './message-rows';
import { NewMessagesLabelComponent } from './new-messages-label.component';
import { onReachDown } from './reach-down';
import { ReadingPlace } from './reading-place';
import { RowHeights } from './row-heights';
import { covers, heightOf, rowsBetween, sizeOf } from './row-window';

const BOTTOM_ZONE = 30;
const BUTTON_ZONE = 80;
/** Room above a message that the list was moved to, unless that would hide its end. */
const LEAD = 100;
/** So much of a message must be on the screen to be seen, or all of it. */
const SEEN_HEIGHT = 32;
/** The floating label stays for as long after the list was scrolled. */
const REST_MS = 1500;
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
  /** Oldest first; a new list on every change. */
  readonly messages = input.required<readonly Message[]>();
  /** The message above which the user stopped reading. */
  readonly firstUnread = input<Message | null>(null);
  readonly loadedNewestMessage = input(true);
  readonly loadedOldestMessage = input(false);
  /** Unread messages lie before the list. */
  readonly hasEarlierNews = input(false);
  readonly isLoading = input(false);
  /** Id of the message before which others are still on their way. */
  readonly missingBefore = input<number | null>(null);
  /** A dialog of the chat itself lies over the list, which is inert then. */
  readonly isCovered = input(false);
  /** A message arrived that the user may not have seen. */
  readonly hasNewMessages = model(false);
  /** Id of a message to go to as soon as it is in the list. */
  readonly searchedMsgIndex = model<number | null>(null);
  /** What the screen shows, after anything that may have changed it. */
  readonly inSight = output<Sight>();
  /** The beginning or the end of the list is near; said again until more is there. */
  readonly scrolledTop = output<void>();
  readonly scrolledBottom = output<void>();
  readonly jumpToBottom = output<void>();
  /** The user went to the end, or reached further from there. */
  readonly reachedEnd = output<void>();
  readonly goToLine = output<void>();
  readonly onOpenPreview = output<Message>();
  readonly onAnswer = output<Message>();
  readonly onResend = output<Message>();
  readonly onDiscard = output<Message>();
  private readonly performance = inject(PerformanceMonitorService);
  private readonly lifetime = inject(DestroyRef);

  private readonly scroller = viewChild.required<ElementRef<HTMLElement>>('scroller');
  private readonly content = viewChild.required<ElementRef<HTMLElement>>('content');
  private readonly rowElements = viewChildren<ElementRef<HTMLElement>>('row');

  private readonly heights = new RowHeights();
  private readonly view = linkedSignal({
    source: () => ({ messages: this.messages(), line: this.firstUnread() }),
    computation: ({ messages, line }, previous?: { value: ListView }): ListView =>
      nextView(previous?.value ?? null, messages, line),
  });
  private readonly range = computed(() => this.view().range);
  protected readonly rows = computed(() => {
    const messages = this.messages();
    const { start, end } = this.range();
    const rows = [];
    for (let at = start; at < end; at++) rows.push(rowAt(messages, at, this.firstUnread()));
    return rows;
  });
  protected readonly gaps = computed(() => {
    const { start, end } = this.range();
    const heights = this.heights.of(this.messages());
    return { before: heightOf(heights, 0, start), after: heightOf(heights, end, heights.length) };
  });
  protected readonly contentId = contentId;
  protected readonly hoverDate = signal<Date | null>(null);
  /** Not scrolled lately: the floating label is hidden. */
  protected readonly isAtRest = signal(true);
  private restTimer?: ReturnType<typeof setTimeout>;
  protected readonly showScrollBottomButton = signal(false);
  protected readonly highlighted = signal<number | null>(null);

  private place!: ReadingPlace;
  private highlightTimer?: ReturnType<typeof setTimeout>;

  constructor() {
    const observer = new ResizeObserver(() => this.settle());
    /** After the next layout, before the browser paints: an observer tells of every element that is new to it. */
    const settleInFrame = () => {
      const content = this.content().nativeElement;
      observer.unobserve(content);
      observer.observe(content);
    };
    afterNextRender(() => {
      const scroller = this.scroller().nativeElement;
      this.place = new ReadingPlace(scroller, () => this.rowElements().map((row) => row.nativeElement));
      onReachDown(scroller, () => {
        if (this.hasEnd()) this.reachedEnd.emit();
      });
      observer.observe(scroller);
      observer.observe(this.content().nativeElement);
    });
    let below: { last: string | number; count: number } = { last: 0, count: 0 };
    afterRenderEffect(() => {
      this.rows();
      this.searchedMsgIndex();
      this.isCovered();
      dialogCount();
      const { messages, range } = this.view();
      const before = below;
      below = { last: messages.length && messageKey(messages.at(-1)!), count: messages.length - range.end };
      // A change below moves what is being read, and has to be evened out at once.
      const isSameBelow = below.last === before.last && below.count >= before.count;
      // A list that grew above while it scrolls would jump by as much if it were measured between two frames.
      untracked(() => (isSameBelow && !this.isAtRest() ? settleInFrame() : this.settle()));
    });
    this.lifetime.onDestroy(() => {
      observer.disconnect();
      clearTimeout(this.highlightTimer);
      clearTimeout(this.restTimer);
    });
  }

  get hasFocus(): boolean {
    return this.scroller().nativeElement.contains(document.activeElement);
  }

  focus(): void {
    this.scroller().nativeElement.focus({ preventScroll: true });
  }

  scrollToBottom(): void {
    const { messages, range } = this.view();
    const end = rowsAround(messages, messages.length);
    // Rows that are drawn already stay.
    this.change({ follows: 'end', restsAt: null, range: covers(range, end) ? range : end });
    this.scroller().nativeElement.scrollTop = 0;
  }

  /** Without the picture and the menu button, which are stops of their own. */
  protected labelsOf({ key, startsDay, isFirstUnread, message }: MessageRow): string {
    return `${startsDay ? `day-${key} ` : ''}${isFirstUnread ? 'new-messages ' : ''}${contentId(message)}`;
  }

  /** The menu key reports what has the focus: the row, and not the message in it. */
  protected openMenu(event: Event): void {
    const row = event.currentTarget as HTMLElement;
    const button = row.querySelector<HTMLElement>('app-chat-message [aria-haspopup="menu"]');
    if (event.target !== row || !button) return;
    event.preventDefault();
    button.click();
  }

  protected onScroll(): void {
    const way = this.place.note();
    const follows = this.hasEnd() ? 'end' : 'nothing';
    if (way) this.change({ follows, restsAt: null });
    if (way > 0 && follows === 'end') this.reachedEnd.emit();
    this.drawWhatIsNear();
    this.tellPosition();
    this.isAtRest.set(false);
    clearTimeout(this.restTimer);
    this.restTimer = setTimeout(() => this.isAtRest.set(true), REST_MS);
  }

  /** The End key leads to the last loaded row, but the user wants the newest message. */
  protected goPastLoaded(): void {
    if (!this.loadedNewestMessage()) this.jumpToBottom.emit();
  }

  protected goToBottom(click: Event): void {
    this.keepFocus(click);
    if (!this.loadedNewestMessage()) return this.jumpToBottom.emit();
    this.scrollToBottom();
    this.reachedEnd.emit();
  }

  protected goToEarlierNews(click: Event): void {
    this.keepFocus(click);
    this.goToLine.emit();
  }

  /** The button is about to go. */
  private keepFocus({ currentTarget }: Event): void {
    if (currentTarget === document.activeElement) this.scroller().nativeElement.focus();
  }

  /** Runs after everything that may have moved the rows, before the browser paints them. */
  private settle(): void {
    if (!this.place || !this.messages().length) return;
    const { clientWidth, clientHeight } = this.scroller().nativeElement;
    // Behind another pane.
    if (!clientWidth || !clientHeight) return this.inSight.emit({ messages: [], showsNext: false });
    this.measure();
    const { restsAt, follows } = this.view();
    const searched = this.searchedMsgIndex();
    const target = (searched && this.messages().find(({ id }) => id === searched)) || restsAt;
    if (target && !this.moveTo(target)) return;
    if (!target && follows === 'end') this.place.moveToEnd();
    else if (!target) this.place.restore();
    this.drawWhatIsNear();
    this.tellPosition();
    this.drawReserveLater();
  }

  private change(changes: Partial<ListView>): void {
    const view = this.view();
    const isSame = Object.entries(changes).every(([name, value]) => view[name as keyof ListView] === value);
    if (!isSame) this.view.set({ ...view, ...changes });
  }

  private drawReserveLater(): void {
    if (this.view().phase === 'with reserve') return;
    // A timer begun in a frame runs after that frame was painted.
    requestAnimationFrame(() =>
      setTimeout(() => {
        if (this.lifetime.destroyed || this.view().phase === 'with reserve') return;
        this.change({ phase: 'with reserve' });
        const chat = this.chat();
        if (chat) this.performance.endTrackingInteraction(TrackedInteraction.OpenChat, chat.id);
        // Rows out of sight are the most work of all; the user's first keys and what is in sight go before them.
        whenIdle(() => !this.lifetime.destroyed && this.drawWhatIsNear());
      }),
    );
  }

  private measure(): void {
    const { start } = this.range();
    for (const { at, row, element } of this.drawnRows())
      this.heights.measure(row.message, start + at, element.getBoundingClientRect().height);
  }

  /** Another range reaches the page later: until then, its rows stand at other places than their elements. */
  private drawnRows(): { at: number; row: MessageRow; element: HTMLElement }[] {
    const elements = new Map(
      this.rowElements().map(({ nativeElement: element }) => [element.dataset['key'], element]),
    );
    return this.rows().flatMap((row, at) => {
      const element = elements.get(row.key);
      return element ? [{ at, row, element }] : [];
    });
  }

  /** False when the message must be drawn first. */
  private moveTo(target: Message): boolean {
    const key = String(messageKey(target));
    const row = this.rowElements().find(({ nativeElement }) => nativeElement.dataset['key'] === key);
    if (!row) {
      const messages = this.messages();
      this.change({ range: rowsAround(messages, messages.indexOf(target)) });
      return false;
    }
    const room = this.scroller().nativeElement.clientHeight - row.nativeElement.offsetHeight;
    this.place.moveTo(row.nativeElement, room < 0 ? LABEL_ZONE : Math.min(room, LEAD));
    const isSearched = target.id === this.searchedMsgIndex();
    const isAboveOwn =
      !isSearched && room >= 0 && target === this.messages().findLast(({ ownMessage }) => !ownMessage);
    const follows = this.hasEnd() ? 'end' : isAboveOwn && this.loadedNewestMessage() ? 'others' : 'nothing';
    this.change({ follows, ...(isSearched && { restsAt: null }) });
    if (isSearched) this.highlight(target.id);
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
    const heights = this.heights.of(this.messages());
    const near = (margin: number) =>
      rowsBetween(heights, -scrollTop - margin, -scrollTop + clientHeight + margin);
    const reserve = this.view().phase === 'with reserve' ? clientHeight : 0;
    const wanted = near(reserve * 1.5);
    // Messages that arrive one by one would else pile up.
    const hasPiledUp = sizeOf(this.range()) > 2 * sizeOf(wanted) + FIRST_ROWS;
    if (hasPiledUp || !covers(this.range(), near(reserve / 2))) this.change({ range: wanted });
  }

  private tellPosition(): void {
    const scroller = this.scroller().nativeElement;
    const { scrollTop, clientHeight, scrollHeight } = scroller;
    const isAtEnd = this.isAtEnd();
    if (isAtEnd) {
      if (this.loadedNewestMessage()) this.hasNewMessages.set(false);
      else this.scrolledBottom.emit();
    }
    this.showScrollBottomButton.set(-scrollTop > BUTTON_ZONE || this.hasNewMessages());
    const toTop = scrollHeight + scrollTop - clientHeight;
    if (toTop < clientHeight && !this.loadedOldestMessage()) this.scrolledTop.emit();
    const edges = scroller.getBoundingClientRect();
    const drawn = this.drawnRows();
    const rows = drawn.map(({ row }) => row);
    const places = drawn.map(({ element }) => element.getBoundingClientRect());
    this.hoverDate.set(this.findHoverDate(toTop > 0, edges, rows, places));
    const isBehindDialog = !!scroller.closest('[inert]');
    const isSeen = ({ top, bottom, height }: DOMRect) =>
      !isBehindDialog &&
      Math.min(bottom, edges.bottom) - Math.max(top, edges.top) >= Math.min(height, SEEN_HEIGHT);
    const messages = rows.filter((_, at) => isSeen(places[at])).map(({ message }) => message);
    this.inSight.emit({ messages, showsNext: this.view().follows !== 'nothing' && !isBehindDialog });
  }

  /** The day at the upper edge, unless a label of the list stands there or there is only one day. */
  private findHoverDate(
    isScrolledDown: boolean,
    { top }: DOMRect,
    rows: readonly MessageRow[],
    places: readonly DOMRect[],
  ): Date | null {
    const messages = this.messages();
    const isOneDay = dayOf(messages[0]) === dayOf(messages.at(-1)!);
    if (!isScrolledDown || isOneDay) return null;
    const first = places.findIndex(({ bottom }) => bottom > top);
    const isLabelThere = places.some(
      (place, at) => rows[at]?.startsDay && place.top > top - LABEL_ZONE / 2 && place.top < top + LABEL_ZONE,
    );
    return isLabelThere ? null : (rows[first]?.message.time ?? null);
  }

  private isAtEnd(): boolean {
    return -this.scroller().nativeElement.scrollTop <= BOTTOM_ZONE;
  }

  private hasEnd(): boolean {
    return this.isAtEnd() && this.loadedNewestMessage();
  }
}
