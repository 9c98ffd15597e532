/*
 * Tests the scrolling list against the real layout of a browser, with bubbles whose heights follow
 * from their ids, so that positions can be worked out. Each test opens the list with some
 * messages, changes inputs, heights or the scroll position, waits until the list has settled, and
 * then reads where rows stand or what was emitted. The scroll position is 0 at the newest message
 * and negative above it. Rows can be looked up only after open(), which finds the scroller.
 */
import { ChangeDetectionStrategy, Component, input, output, signal } from '@angular/core';
import { type ComponentFixture, TestBed } from '@angular/core/testing';
import { EventsService } from '@api/calendar/events.service';
import { sleep } from '@base/sleep';
import { whenIdle } from '@base/when-idle';
import { Chat } from '@core/models/chats/chat';
import { Message } from '@core/models/chats/message';
import { User } from '@core/models/people/user';
import { PerformanceMonitorService } from '@core/services/performance-monitor.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { provideTranslateService } from '@ngx-translate/core';
import { BehaviorSubject } from 'rxjs';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { ChatMessageComponent } from '../bubble/chat-message.component';
import { AnnouncedEventsService } from './announced-events.service';
import { ChatScrollerComponent } from './chat-scroller.component';
import { dayOf } from './message-rows';

/** Heights by message id; a test lets a row grow. */
const heights = signal<Record<number, number>>({});

/**
 * Takes the place of the real bubble by having the same selector. Its outputs never emit.
 */
@Component({
  selector: 'app-chat-message',
  template: '<div [style.height.px]="height()">{{ message().id }}</div>',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
class BubbleComponent {
  readonly message = input.required<Message>();
  readonly chat = input<Chat>();
  readonly belongsTogether = input(false);
  readonly onAnswer = output<Message>();
  readonly onResend = output<Message>();
  readonly onDiscard = output<Message>();
  /**
   * From 30 to 96 pixels, so that neighbours differ: id 500 leaves 3 when divided by 7 and gets
   * 63. Reading the signal here redraws the bubble when a test sets another height.
   */
  protected readonly height = () => heights()[this.message().id] ?? 30 + (this.message().id % 7) * 11;
}

const sender = new User();
/**
 * Both ends are included, and each call makes new objects, even for ids that were used before.
 */
const messages = (from: number, to: number): Message[] =>
  Array.from({ length: to - from + 1 }, (_, at) => {
    const id = from + at;
    // Ten minutes between messages, so 144 of them make a day.
    const microTime = id * 600_000;
    return Object.assign(new Message(), { id, microTime, time: new Date(microTime), sender });
  });

/**
 * One frame is not enough: a measurement can change the rows drawn, which then have to be rendered
 * and measured again.
 */
const frames = async () => {
  for (let at = 0; at < 4; at++) await new Promise((resolve) => requestAnimationFrame(resolve));
};
/** The list draws its reserve of rows after it was painted, when the page is idle. */
const settled = async () => {
  // Follows the list's own steps: it waits for a frame, then a timer, then an idle moment, and
  // only then draws the reserve, which needs frames again to be rendered.
  await frames();
  await sleep();
  await new Promise<void>(whenIdle);
  await frames();
};

describe('ChatScrollerComponent', () => {
  let fixture: ComponentFixture<ChatScrollerComponent>;
  let scroller: HTMLElement;
  // Null for a message that is not drawn; topOf throws for such a one.
  const row = (id: number) => scroller.querySelector<HTMLElement>(`[data-key="${id}"]`);
  const topOf = (id: number) => row(id)!.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
  const distanceToEnd = () => Math.abs(scroller.scrollTop);
  // Sets all inputs before it waits, so that the list meets them together.
  const set = async (inputs: Record<string, unknown>) => {
    for (const [name, value] of Object.entries(inputs)) fixture.componentRef.setInput(name, value);
    await settled();
  };
  // Negative values lead to older messages. The browser sends the scroll event by itself in a
  // later frame, so the wait is needed before anything is checked.
  const scrollTo = async (top: number) => {
    scroller.scrollTop = top;
    await settled();
  };
  // Skips a row that the upper edge cuts through, since its top is negative.
  const firstInSight = () =>
    Number(
      [...scroller.querySelectorAll<HTMLElement>('.row')].find(
        (one) => topOf(Number(one.dataset['key'])) >= 0,
      )!.dataset['key'],
    );

  beforeEach(async () => {
    // The signal belongs to the module and would carry heights over from the test before.
    heights.set({});
    // Empty objects are enough for the two event services: the chat's own lines drawn here are not
    // about events, so nothing is called on them.
    TestBed.configureTestingModule({
      providers: [
        provideTranslateService(),
        { provide: PerformanceMonitorService, useValue: { endTrackingInteraction: () => undefined } },
        { provide: AnnouncedEventsService, useValue: {} },
        { provide: EventsService, useValue: {} },
        { provide: TolvarinService, useValue: { userLanguage$: new BehaviorSubject('en') } },
      ],
    }).overrideComponent(ChatScrollerComponent, {
      remove: { imports: [ChatMessageComponent] },
      add: { imports: [BubbleComponent] },
    });
    fixture = TestBed.createComponent(ChatScrollerComponent);
    // Without a size, the list takes itself for hidden and draws nothing further. Many numbers
    // below count on these 400 pixels.
    fixture.nativeElement.style.cssText = 'height: 400px; width: 500px';
  });

  const open = async (inputs: Record<string, unknown>) => {
    // The chat comes first, so that a test can pass another. Required inputs have to be set before
    // the first rendering reads them.
    for (const [name, value] of Object.entries({ chat: new Chat(), ...inputs }))
      fixture.componentRef.setInput(name, value);
    // Subscribed before the first rendering, to catch the first report too. Messages that were
    // shown count as read from then on.
    fixture.componentInstance.inSight.subscribe((sight) => {
      for (const message of sight.messages) message.unread = false;
    });
    // Renders now and after later changes by itself; the scroller exists only from here on.
    fixture.autoDetectChanges();
    scroller = fixture.nativeElement.querySelector('.scroller');
    await settled();
  };
  /** The latest of these messages has just arrived. */
  const until = (last: number) => {
    const list = messages(1, last);
    // Ids begin at 1, so the message with the id last is at the index last - 1.
    list[last - 1].unread = true;
    return list;
  };

  it('keeps the row being read while pages, quotes and pictures come in around it', async () => {
    await open({ messages: messages(500, 600) });
    await scrollTo(-2000);
    const read = firstInSight();
    const top = topOf(read);
    const holds = () => expect(Math.abs(topOf(read) - top)).toBeLessThan(2);

    await set({ messages: messages(400, 600) });
    holds();
    // Positions count from the end, so what grows below the row would push it up unless the list
    // evens it out.
    heights.set({ [read - 1]: 300, [read + 2]: 250, [read + 20]: 500 });
    await settled();
    holds();
    // The 40 newer messages come between the row and the end, and would move it by their whole
    // height.
    await set({ messages: messages(400, 640) });
    holds();
    // No input changes here: the list learns of the new width from its ResizeObserver.
    fixture.nativeElement.style.width = '300px';
    await settled();
    holds();
  });

  it('measures nothing between two frames while it scrolls, and does so before it is painted', async () => {
    await open({ messages: messages(500, 600) });
    await scrollTo(-2000);
    const read = firstInSight();
    const top = topOf(read);
    const measured = vi.spyOn(Element.prototype, 'getBoundingClientRect');
    // Only older messages are added and the last scroll was a moment ago, so the list has to leave
    // measuring to the next frame.
    fixture.componentRef.setInput('messages', messages(400, 600));
    fixture.detectChanges();
    expect(measured).not.toHaveBeenCalled();
    measured.mockRestore();
    await frames();
    // With 0 digits, toBeCloseTo allows a difference of less than half a pixel.
    expect(topOf(read)).toBeCloseTo(top, 0);
  });

  it('keeps the last row above a composer that grows', async () => {
    await open({ messages: messages(1, 100) });
    await scrollTo(-1000);
    // Taken from the lower edge, because that is the edge that moves when the height shrinks from
    // 400 to 330.
    const above = () => scroller.getBoundingClientRect().bottom - row(80)!.getBoundingClientRect().bottom;
    const before = above();
    fixture.nativeElement.style.height = '330px';
    await settled();
    expect(above()).toBeCloseTo(before, 0);
  });

  it('draws only what is near the screen, wherever that is', async () => {
    await open({ messages: messages(1, 10_000) });
    for (const top of [0, -5000, -200_000, -100]) {
      await scrollTo(top);
      const drawn = scroller.querySelectorAll('.row');
      expect(drawn.length).toBeLessThan(80);
      // The first drawn row begins at the upper edge or above it, so no blank space shows there.
      expect(topOf(Number((drawn[0] as HTMLElement).dataset['key']))).toBeLessThanOrEqual(0);
    }
    await scrollTo(0);
    // Nine lists, each with 30 messages more. A drawn part that only grew would exceed the limit
    // after a few of them.
    for (let last = 10_030; last < 10_300; last += 30) await set({ messages: messages(1, last) });
    expect(scroller.querySelectorAll('.row').length).toBeLessThan(80);
  });

  it('takes no message for seen that is only about to be drawn', async () => {
    const seen = new Set<number>();
    // Has to come before open(), or the first report would be missed.
    fixture.componentInstance.inSight.subscribe(({ messages: shown }) =>
      shown.forEach(({ id }) => seen.add(id)),
    );
    await open({ messages: messages(1, 100) });
    const inView = (id: number) => row(id) && topOf(id) > -200 && topOf(id) < 400;
    // Comparing with an empty list makes a failure name the ids at fault. A message that is not
    // drawn any more fails as well.
    expect([...seen].filter((id) => !inView(id))).toEqual([]);
  });

  it('follows new messages at the end, and offers the way back from elsewhere', async () => {
    await open({ messages: messages(1, 50) });
    await set({ messages: messages(1, 51), hasNewMessages: true });
    expect(row(51)!.getBoundingClientRect().bottom).toBeLessThanOrEqual(
      scroller.getBoundingClientRect().bottom,
    );
    expect(fixture.componentInstance.hasNewMessages()).toBe(false);

    await scrollTo(-600);
    // Cleared first, so that the dot can come only from the message that follows.
    await set({ hasNewMessages: false });
    await set({ messages: messages(1, 52), hasNewMessages: true });
    // Message 52 is 63 pixels high and lies below what is being read, so holding the place adds
    // its height to the 600.
    expect(distanceToEnd()).toBeGreaterThan(600);
    const button = fixture.nativeElement.querySelector('.to-bottom') as HTMLElement;
    expect(button.querySelector('.dot')).not.toBeNull();
    button.click();
    await settled();
    expect(distanceToEnd()).toBe(0);
    expect(fixture.componentInstance.hasNewMessages()).toBe(false);
  });

  it('tells when the user goes to the end or reaches further, and not of what merely comes there', async () => {
    let reached = 0;
    fixture.componentInstance.reachedEnd.subscribe(() => reached++);
    // Tells whether the output emitted at all, not how often. The count begins anew for each act.
    const count = async (act: () => unknown) => {
      reached = 0;
      await act();
      await settled();
      return reached > 0;
    };
    const wheel = (deltaY: number) => () => scroller.dispatchEvent(new WheelEvent('wheel', { deltaY }));
    expect(await count(() => open({ messages: messages(1, 50) }))).toBe(false);
    expect(await count(wheel(-10))).toBe(false);
    // The list is at its end already and cannot scroll, so no scroll event tells of this; the
    // wheel itself has to.
    expect(await count(wheel(10))).toBe(true);
    // Almost at the end, the list follows what comes.
    expect(await count(() => scrollTo(-20))).toBe(false);
    // 20 pixels are within the zone of 30 that counts as the end. The list moves there by itself,
    // which must not pass for an act of the user.
    expect(await count(() => set({ messages: messages(1, 60) }))).toBe(false);
    expect(distanceToEnd()).toBe(0);
    expect(await count(() => scrollTo(-600))).toBe(false);
    expect(await count(wheel(10))).toBe(false);
    expect(await count(() => scrollTo(0))).toBe(true);
    // The end of what is loaded is not the end of the chat while newer messages are left to load.
    await set({ loadedNewestMessage: false });
    expect(await count(wheel(10))).toBe(false);

    let jumps = 0;
    fixture.componentInstance.jumpToBottom.subscribe(() => jumps++);
    const pressEnd = () =>
      row(firstInSight())!.dispatchEvent(new KeyboardEvent('keydown', { key: 'End', bubbles: true }));
    pressEnd();
    expect(jumps).toBe(1);
    await set({ loadedNewestMessage: true });
    pressEnd();
    // Still one: once the newest message is loaded, the End key no longer asks for a jump.
    expect(jumps).toBe(1);
  });

  it('shows a new message that is taller than the screen from its beginning, and any other whole', async () => {
    // On a screen of 400 pixels, 51 can be shown whole and 52 cannot.
    heights.set({ 51: 380, 52: 900 });
    await open({ messages: messages(1, 50) });
    await set({ messages: until(51) });
    expect(distanceToEnd()).toBeLessThan(3);
    await set({ messages: until(52) });
    // The room left is negative, 400 - 900, so the message begins 40 pixels below the top, clear
    // of the floating label.
    expect(Math.round(topOf(52))).toBe(40);
    await set({ messages: until(53) });
    // The next message arrives below the tall one and must not pull it away from the reader.
    expect(Math.round(topOf(52))).toBe(40);
  });

  it('shows what others write above pictures that are on their way', async () => {
    // Known by their localId alone until they are sent, and later in time than all the numbered
    // messages.
    const pictures = ['a', 'b', 'c'].map((localId) =>
      Object.assign(new Message(), { localId, ownMessage: true, sender, time: new Date(3_600_000_000) }),
    );
    // At least 50 pixels lie between the top of the row and the lower edge, so some of it shows.
    const isInSight = (id: number) => topOf(id) >= 0 && topOf(id) < 350;
    heights.set({ 0: 300 });
    await open({ messages: [...messages(1, 50), ...pictures] });
    expect(distanceToEnd()).toBe(0);
    await set({ messages: [...until(51), ...pictures] });
    expect(isInSight(51)).toBe(true);
    await set({ messages: [...until(52), ...pictures] });
    expect([isInSight(51), isInSight(52)]).toEqual([true, true]);

    // Copies that keep the localId and gain the ids 53 to 55. Heights go by id, so they have to be
    // set anew for these.
    const sent = pictures.map((picture, at) => Object.assign(new Message(), picture, { id: 53 + at }));
    heights.set({ 53: 300, 54: 300, 55: 300 });
    await set({ messages: [...messages(1, 52), ...sent] });
    expect(isInSight(52)).toBe(true);
    // The slice takes only message 56, which now stands below the pictures, so the list goes to
    // its end again.
    await set({ messages: [...until(52), ...sent, ...until(56).slice(-1)] });
    expect(distanceToEnd()).toBe(0);
  });

  it('opens at the oldest unread message, 100 pixels below the top, under its line', async () => {
    const all = messages(1, 60);
    // Index 35 holds the message with the id 36.
    await open({ messages: all, firstUnread: all[35] });
    expect(Math.round(topOf(36))).toBe(100);
    expect(row(36)!.querySelector('app-new-messages-label')).not.toBeNull();
    expect(scroller.querySelectorAll('app-new-messages-label')).toHaveLength(1);
  });

  it('follows the end also when what was unread is all in sight', async () => {
    const all = messages(1, 60);
    // Messages 59 and 60 take only 63 and 74 pixels, so the end of the list is reached before 59
    // could stand 100 pixels below the top.
    await open({ messages: all, firstUnread: all[58] });
    await set({ messages: messages(1, 61), hasNewMessages: true });
    expect(distanceToEnd()).toBe(0);
    expect(fixture.componentInstance.hasNewMessages()).toBe(false);
  });

  it('goes to a searched message far away, marks it, and forgets the search', async () => {
    await open({ messages: messages(1, 1000) });
    // The row is not drawn yet: the list first draws the rows around it, and goes there in a
    // second pass.
    await set({ searchedMsgIndex: 300 });
    expect(Math.round(topOf(300))).toBe(100);
    expect(row(300)!.classList).toContain('highlighted');
    // Otherwise the next change of the list would lead back to the message.
    expect(fixture.componentInstance.searchedMsgIndex()).toBeNull();
  });

  it('holds the message it went to while rows above it grow, until the user scrolls', async () => {
    await open({ messages: messages(1, 1000) });
    await set({ searchedMsgIndex: 302 });
    heights.set({ 300: 336, 301: 336 });
    await settled();
    expect(Math.round(topOf(302))).toBe(100);

    // Message 302 moves from 100 to about 350, so 301 with its 336 pixels begins just below the
    // upper edge and becomes the row to hold.
    await scrollTo(scroller.scrollTop - 250);
    const top = topOf(301);
    // The 64 pixels are added below the top of 301, which would rise by as much if it were not
    // held.
    heights.set({ 300: 336, 301: 400 });
    await settled();
    expect(topOf(301)).toBeCloseTo(top, 0);
  });

  it('asks for more at both ends of a stretch, not beyond the history', async () => {
    const asked: string[] = [];
    fixture.componentInstance.scrolledTop.subscribe(() => asked.push('older'));
    fixture.componentInstance.scrolledBottom.subscribe(() => asked.push('newer'));
    // Five messages take 315 pixels and do not fill the screen, so both ends are near, yet nothing
    // is left to load at either.
    await open({ messages: messages(1, 5), loadedOldestMessage: true });
    expect(asked).toEqual([]);
    await set({ loadedOldestMessage: false, loadedNewestMessage: false, messages: messages(1, 6) });
    // A set, because the list may ask again until more is there; only the directions count.
    expect(new Set(asked)).toEqual(new Set(['older', 'newer']));
  });

  it('names the day at the upper edge while its own label is out of sight', async () => {
    await open({ messages: messages(1, 300) });
    const floating = () => fixture.nativeElement.querySelector('app-day-label.floating')?.textContent;
    expect(floating()).toMatch(/1970/);
    const [first, ...others] = messages(1, 100);
    // A hundred messages span more than sixteen hours and may cross midnight, so only those of the
    // first one's day are kept. With a single day, no label floats.
    await open({ messages: [first, ...others.filter((other) => dayOf(other) === dayOf(first))] });
    expect(floating()).toBeUndefined();
  });

  it('begins a day once, also around a message that failed days ago', async () => {
    const [today, later] = messages(500, 501);
    const [failed] = messages(1, 1);
    // More than three days older than its neighbours, yet placed between them, where its own date
    // would begin a day and make the next message begin another.
    Object.assign(failed, { id: 0, localId: 'failed', sendingError: true });
    await open({ messages: [today, failed, later] });
    expect(scroller.querySelectorAll('app-day-label')).toHaveLength(1);
  });

  it('shows a line of the chat itself, and nothing in place of one that it has no words for', async () => {
    const [joined, polished] = messages(1, 2);
    Object.assign(joined, { kind: 'joined' });
    Object.assign(polished, { kind: 'polished' });
    await open({ messages: [joined, polished] });
    const lines = [...scroller.querySelectorAll('app-chat-meta-message')];
    // The second line is in the page too but hides its host, so visibility is checked and not the
    // number of elements.
    expect(lines.map((line) => line.checkVisibility())).toEqual([true, false]);
  });
});
