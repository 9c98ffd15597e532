import { signal } from '@angular/core';
import { sleep } from '@base/sleep';
import type { MessagePaging } from '@api/messages/message.service';
import type { Page } from '@api/page';
import type { Message } from '@core/models/chats/message';
import { ApiError } from '@core/request/api-error';
import { MAX_UNREAD, PAGE, firstPageSize } from './early-messages.service';
import { type MessageChange, afterChanges, inLatestState, newVersion } from './message-changes';
import { isOnItsWay, mergeMessages, messageKey, replaceMessage } from './loaded-messages';

/** A message to show among those around it. */
export interface JumpTarget {
  id: number;
  /** milliseconds */
  microTime: number;
}

type FetchPage = (options: MessagePaging) => Promise<Page<Message> | ApiError>;

/** However many were asked for, a server may send fewer, but fewer than a plain page only at the end. */
const isLast = ({ received }: Page<Message>, limit = PAGE): boolean => received < Math.min(limit, PAGE);

const CATCH_UP_PAGE = 100;
/** Side by side; of a browser's six connections, two stay free for what the user does meanwhile. */
const CATCH_UP_REQUESTS = 4;
const CATCH_UP_PAUSE_MS = 5000;
/** More missed messages than these pages hold are left to whoever scrolls up: nobody reads them all, or they never end. */
const MAX_CATCH_UP_PAGES = 200;
/**
 * So many messages from before a disconnect are asked for again: they may have been deleted, read or liked meanwhile.
 * There are more when more are unread, since the chat's count follows from them.
 */
const REVIEWED = 50;
/** So many pages without anything new come only from a server that sends the same one again and again. */
const MAX_STALE_PAGES = 20;

/**
 * The loaded stretch of one chat's messages, oldest first. It reaches to the newest message, or lies around a message
 * that was jumped to; it grows page by page at both ends. Answers that come after `close` change nothing.
 */
export class MessageHistory {
  private readonly list = signal<readonly Message[]>([]);
  readonly messages = this.list.asReadonly();
  /** Where the user stopped reading: the first message after that. */
  readonly firstUnread = signal<Message | null>(null);
  readonly hasOldest = signal(false);
  readonly hasNewest = signal(true);
  /** A page is on its way. */
  readonly isLoading = signal(false);
  /** The last page did not come; nothing more is loaded until the user asks for it again. */
  readonly hasFailed = signal(false);
  /** Id of the message before which missed ones are still on their way. */
  readonly missingBefore = signal<number | null>(null);

  /** Rises with every new stretch; pages for an earlier one are dropped. */
  private stretch = 0;
  /** The next page is the first that the user sees, and begins where they stopped reading. */
  private marksUnread = false;
  private failed?: () => Promise<boolean>;
  /** What arrived while a page was on its way: it belongs behind that page if that is the last one. */
  private arrivals: Message[] = [];
  /** What happened to messages while pages were on their way, which may hold them as they were before. */
  private changesMeanwhile: MessageChange[] = [];
  /** What happened to unknown messages while own ones were on their way: a reader may be told of before the answer. */
  private earlyChanges: MessageChange[] = [];
  private newestBeforeDisconnect?: number;
  /** What arrives after a disconnect before the missed messages, and belongs behind them. undefined while none are missed. */
  private afterMissed?: Message[];
  private missingSince?: number;
  private isCatchingUp = false;

  /**
   * `onLoaded` gets every message that joins the list. With `offsetPageSize`, pages of that size are asked for by
   * their distance from the newest message instead of by time; such a history cannot jump.
   */
  constructor(
    private readonly fetch: FetchPage,
    private readonly onLoaded: (messages: readonly Message[]) => void = () => undefined,
    private readonly offsetPageSize?: number,
  ) {}

  /** Loads the newest page, with all unread messages if they are not too many. False when it did not come. */
  async open(unread = 0): Promise<boolean> {
    this.begin();
    this.marksUnread = true;
    return this.load(() => this.older(firstPageSize(unread), undefined, unread));
  }

  async loadOlder(): Promise<void> {
    if (!this.hasOldest() && this.list().length) await this.load(() => this.older(PAGE, this.list()[0]));
  }

  async loadNewer(): Promise<void> {
    if (!this.hasNewest() && this.list().length) await this.load(() => this.newer());
  }

  /** Shows the stretch around a message, unless it is loaded. Yields whether it is there now. */
  async jumpTo(target: JumpTarget): Promise<boolean> {
    if (this.has(target.id)) return true;
    this.begin();
    this.hasNewest.set(false);
    await this.load(() => this.around(target.microTime / 1000));
    return this.has(target.id);
  }

  /** Shows the stretch around the first of so many unread messages, or the newest page if none is found. */
  async goToFirstUnread(unread: number): Promise<boolean> {
    this.begin();
    this.hasNewest.set(false);
    return this.load(() => this.aroundFirstUnread(unread));
  }

  /** Asks again for the page that did not come. */
  async retry(): Promise<void> {
    if (this.failed) await this.load(this.failed, true);
  }

  /**
   * Takes in a message that just arrived or was written here. False when it is there already or has no place yet. With
   * `isWatched`, the user sees it arrive.
   */
  add(message: Message, isWatched = false): boolean {
    // Shown before the first page, a new message would take the place of the oldest unread one.
    const isEarly = this.marksUnread && !!message.id;
    const waits = this.afterMissed && !!message.id;
    if (this.hasNewest() && !isEarly && !waits) return this.merge([message], isWatched).length > 0;
    if (this.isLoading()) this.arrivals.push(message);
    this.afterMissed?.push(message);
    return false;
  }

  /** Puts a message in the place of the one with the given key. Where that has none, it is taken in like a new one. */
  replace(key: string | number, message: Message): void {
    const shown = this.list().find((listed) => messageKey(listed) === key);
    if (!shown) return void this.add(message);
    // Where the server's copy came another way, it has followed what happened since.
    const latest = afterChanges(message, shown.id ? [newVersion(shown)] : this.earlyChanges);
    this.list.update((messages) => replaceMessage(messages, key, latest));
    if (!this.list().some(isOnItsWay)) this.earlyChanges = [];
    this.onLoaded([latest]);
  }

  remove(key: string | number): void {
    this.list.update((messages) => messages.filter((message) => messageKey(message) !== key));
  }

  has(id: number): boolean {
    return this.list().some((message) => message.id === id);
  }

  /** Whether a message is in the list, or perhaps on a page that is on its way. */
  mayShow(id: number): boolean {
    return this.has(id) || this.isLoading() || this.isCatchingUp;
  }

  /** False when it concerns no message of the list. */
  apply(change: MessageChange): boolean {
    if (this.isLoading() || this.isCatchingUp) this.changesMeanwhile.push(change);
    const { concerns, apply } = change;
    const changed = new Map(
      this.list()
        .filter(concerns)
        .map((message) => [message, apply(message)]),
    );
    if (!changed.size) {
      if (this.list().some(isOnItsWay)) this.earlyChanges.push(change);
      return false;
    }
    this.list.update((messages) => messages.map((message) => changed.get(message) ?? message));
    this.onLoaded([...changed.values()]);
    return true;
  }

  /** The first page is yet to come. */
  get isOpening(): boolean {
    return this.marksUnread;
  }

  /** Whether so many unread messages are in the list, or all that there are. */
  holdsUnread(unread: number): boolean {
    return this.hasOldest() || this.countUnread() >= unread;
  }

  countUnread(): number {
    return this.list().filter(isUnread).length;
  }

  /** To the first message that is still unread, or away. */
  moveLine(): void {
    this.firstUnread.set(this.findFirstUnread());
  }

  /** Marks these messages as read, or all, and yields what was new to the user. */
  markRead(ids?: ReadonlySet<number>): Message[] {
    const read = this.list().filter((message) => isUnread(message) && (!ids || ids.has(message.id)));
    // In place: no bubble shows this mark.
    for (const message of read) message.unread = false;
    return read;
  }

  /** Call it when the push connection is lost: what is newer than the newest message now may be missing later. */
  noteDisconnect(): void {
    this.newestBeforeDisconnect ??= this.newestTime();
    this.afterMissed ??= [];
  }

  /**
   * Loads what may have come while the push connection was down, newest first, until nothing is missing. The newest
   * message from before tells the server's time, which this machine's clock may be ahead of.
   */
  async catchUp(disconnectedAt: Date): Promise<void> {
    const since = Math.min(
      this.newestBeforeDisconnect ?? this.newestTime() ?? Infinity,
      disconnectedAt.getTime(),
    );
    this.newestBeforeDisconnect = undefined;
    // From a stretch of older messages, the way to the newest leads past the missing ones.
    if (!this.hasNewest()) return void (this.afterMissed = undefined);
    this.missingSince = Math.min(since, this.missingSince ?? Infinity);
    if (this.isCatchingUp) return;
    this.isCatchingUp = true;
    while (this.missingSince !== undefined) {
      const { stretch } = this;
      const from: number = this.missingSince;
      // What a further disconnect leaves missing meanwhile is newer than these pages, and gets a round of its own.
      this.missingSince = undefined;
      if ((await this.loadSince(from)) || stretch !== this.stretch) continue;
      this.missingSince = Math.min(from, this.missingSince ?? Infinity);
      await sleep(CATCH_UP_PAUSE_MS);
    }
    this.isCatchingUp = false;
    if (!this.isLoading()) this.changesMeanwhile = [];
  }

  /** Lets go of everything. */
  close(): void {
    this.begin();
  }

  private begin(): void {
    this.stretch++;
    this.marksUnread = false;
    this.failed = undefined;
    this.missingSince = undefined;
    this.changesMeanwhile = [];
    this.earlyChanges = [];
    // Of a new stretch, nothing is missed unless the line is still down.
    this.afterMissed = this.afterMissed && !this.isCatchingUp ? [] : undefined;
    this.list.set([]);
    this.firstUnread.set(null);
    this.hasOldest.set(false);
    this.hasNewest.set(true);
    this.isLoading.set(false);
    this.hasFailed.set(false);
    this.missingBefore.set(null);
  }

  /** Runs one request at a time. Yields false when it failed, was not made, or its stretch is gone. */
  private async load(request: () => Promise<boolean>, again = false): Promise<boolean> {
    if (this.isLoading() || (this.hasFailed() && !again)) return false;
    const { stretch } = this;
    this.isLoading.set(true);
    this.arrivals = [];
    this.hasFailed.set(false);
    const isLoaded = await request();
    if (stretch !== this.stretch) return false;
    this.isLoading.set(false);
    if (!this.isCatchingUp) this.changesMeanwhile = [];
    this.hasFailed.set(!isLoaded);
    this.failed = isLoaded ? undefined : request;
    return isLoaded;
  }

  /** The newest page, or the one before the given message. It goes on until something is new: a moment may hold many. */
  private async older(wanted: number, first?: Message, unread = 0): Promise<boolean> {
    const { stretch, offsetPageSize } = this;
    const limit = offsetPageSize ?? wanted;
    const before = first && !offsetPageSize ? justAfter(first) : undefined;
    let offset = first && offsetPageSize ? this.list().filter(({ id }) => id).length : 0;
    for (let pages = 0; pages < MAX_STALE_PAGES; pages++) {
      const page = this.marksUnread
        ? await this.firstPage(limit, offset, unread)
        : await this.fetch({ limit, offset, before });
      if (page instanceof ApiError) return false;
      if (stretch !== this.stretch) return true;
      if (isLast(page, limit)) this.hasOldest.set(true);
      offset += page.received;
      const added = this.merge([...page.items, ...this.behindLastPage()]);
      this.marksUnread = false;
      if (added.length || this.hasOldest()) return true;
    }
    return false;
  }

  /**
   * With the pages before it while unread messages lie there: the server has sent fewer than asked for, or the user has
   * passed over them and read others since.
   */
  private async firstPage(limit: number, offset: number, unread: number): Promise<Page<Message> | ApiError> {
    // Else everything before this page would count as read.
    const preview = true;
    let page = await this.fetch({ limit, offset, preview });
    if (page instanceof ApiError || isLast(page, limit) || unread >= MAX_UNREAD) return page;
    while (page.items.filter(isUnread).length < unread) {
      const earlier = await this.fetch({ limit: CATCH_UP_PAGE, offset: offset + page.received, preview });
      if (earlier instanceof ApiError || !earlier.items.some(isUnread)) return page;
      const items: Message[] = [...earlier.items, ...page.items];
      if (isLast(earlier)) return { items, received: 0 };
      page = { items, received: page.received + earlier.received };
    }
    return page;
  }

  private async newer(): Promise<boolean> {
    const { stretch } = this;
    const last = this.list().at(-1)!;
    const page = await this.fetch({ limit: PAGE, offset: null, since: last.microTime / 1000, order: 'asc' });
    if (page instanceof ApiError) return false;
    if (stretch !== this.stretch) return true;
    this.hasNewest.set(isLast(page));
    this.merge([...page.items.toReversed(), ...this.behindLastPage()]);
    return true;
  }

  private async around(seconds: number): Promise<boolean> {
    const { stretch } = this;
    const [later, earlier] = await Promise.all([
      this.fetch({ limit: PAGE, offset: null, since: seconds, order: 'asc' }),
      this.fetch({ limit: PAGE, offset: null, before: seconds }),
    ]);
    if (later instanceof ApiError || earlier instanceof ApiError) return false;
    if (stretch !== this.stretch) return true;
    this.hasOldest.set(isLast(earlier));
    this.hasNewest.set(isLast(later));
    this.merge([...earlier.items, ...later.items.toReversed(), ...this.behindLastPage()]);
    return true;
  }

  private async aroundFirstUnread(unread: number): Promise<boolean> {
    const { stretch } = this;
    let first: Message | undefined;
    let isFound = false;
    // It is so far back at least: between them lie own messages, and others that were read.
    let offset = Math.max(unread - 1, 0);
    for (let pages = 0; !isFound && pages < MAX_STALE_PAGES; pages++) {
      const page = await this.fetch({ limit: CATCH_UP_PAGE, offset, preview: true });
      if (page instanceof ApiError) return false;
      if (stretch !== this.stretch) return true;
      const at = page.items.findIndex(isUnread);
      first = page.items[at] ?? first;
      isFound = isLast(page) || (!!first && at !== 0);
      offset += page.received;
    }
    if (first) {
      this.firstUnread.set(first);
      return this.around(first.microTime / 1000);
    }
    this.hasNewest.set(true);
    return this.older(PAGE);
  }

  private behindLastPage(): readonly Message[] {
    return this.hasNewest() ? this.arrivals : [];
  }

  /** The newest page shows at once. The rest joins it together: a list that grows page by page would be drawn as often. */
  private async loadSince(time: number): Promise<boolean> {
    const { stretch } = this;
    const from = this.reviewedFrom(time);
    const since = from / 1000;
    // The list has no gap before it, so nothing is missing behind a page that reaches back to it.
    const known = this.list().find(({ id, microTime }) => id && microTime > from);
    const newest = await this.fetch({ limit: CATCH_UP_PAGE, offset: 0, since });
    if (stretch !== this.stretch) return false;
    if (newest instanceof ApiError) {
      this.takeMissed([]);
      return false;
    }
    const [oldest] = newest.items;
    const isWhole = isLast(newest) || newest.items.some(({ id }) => id === known?.id);
    const isBehindGap = !isWhole && !!oldest && !this.has(oldest.id);
    this.missingBefore.set(isBehindGap ? oldest.id : null);
    this.takeMissed(newest.items);
    if (isWhole) return true;
    // With a fixed end, what is written meanwhile does not shift the pages.
    const before = oldest && justAfter(oldest);
    const rest = await this.fetchBetween(since, before, newest.received);
    if (stretch !== this.stretch) return false;
    this.missingBefore.set(null);
    if (rest) this.takeMissed(rest);
    else if (oldest) this.beginAt(oldest);
    return true;
  }

  /** Drops what lies before a message, to be loaded again page by page. */
  private beginAt(first: Message): void {
    this.list.update((messages) => messages.filter(({ microTime }) => microTime >= first.microTime));
    this.hasOldest.set(false);
  }

  /**
   * All messages between two times, oldest first, several pages side by side; null when they are too many. A page that
   * does not come is asked for again. The server sends as many for one as `limit`.
   */
  private async fetchBetween(
    since: number,
    before: number | undefined,
    limit: number,
  ): Promise<Message[] | null> {
    const { stretch } = this;
    const pages: Message[][] = [];
    let next = 0;
    let last = Infinity;
    const fetchPages = async () => {
      for (let at = next++; at <= last && at < MAX_CATCH_UP_PAGES && stretch === this.stretch;) {
        const page = await this.fetch({ limit, offset: at * limit, since, before });
        if (page instanceof ApiError) {
          await sleep(CATCH_UP_PAUSE_MS);
          continue;
        }
        pages[at] = page.items;
        if (page.received < limit) last = Math.min(last, at);
        at = next++;
      }
    };
    await Promise.all(Array.from({ length: CATCH_UP_REQUESTS }, fetchPages));
    return last < MAX_CATCH_UP_PAGES ? pages.reverse().flat() : null;
  }

  private takeMissed(missed: readonly Message[]): void {
    this.review(this.upToDate(missed));
    const all = [...missed, ...(this.afterMissed ?? [])];
    this.afterMissed = undefined;
    if (this.marksUnread) this.arrivals.push(...all);
    else this.merge(all);
  }

  private upToDate(messages: readonly Message[]): Message[] {
    return messages.map((message) => afterChanges(message, this.changesMeanwhile));
  }

  private reviewedFrom(since: number): number {
    const messages = this.list();
    const last = messages.findLastIndex(({ id, microTime }) => id && microTime <= since);
    const reviewed = Math.max(REVIEWED, Math.min(this.countUnread(), MAX_UNREAD));
    return last < 0 ? since : messages[Math.max(last - reviewed, 0)].microTime;
  }

  private review(again: readonly Message[]): void {
    const latest = new Map(again.map((message) => [message.id, message]));
    const before = this.list();
    const messages = before.map((shown) => {
      const next = shown.id ? latest.get(shown.id) : undefined;
      return next ? inLatestState(shown, next) : shown;
    });
    const changes = messages.filter((message, index) => message !== before[index]);
    if (!changes.length) return;
    this.list.set(messages);
    this.onLoaded(changes);
  }

  /** undefined while nothing is loaded: the first page will bring what is missing. */
  private newestTime(): number | undefined {
    return this.list().findLast(({ id }) => id)?.microTime ?? (this.hasOldest() ? 0 : undefined);
  }

  private findFirstUnread(): Message | null {
    const messages = this.list();
    const at = messages.findIndex(isUnread);
    // With everything on the page unread, the true beginning may lie before it.
    return at > 0 || (at === 0 && this.hasOldest()) ? messages[at] : null;
  }

  /** Messages that come while the user is elsewhere, after one that they have read. Own ones may arrive between them. */
  private findNextUnread(added: readonly Message[]): Message | null {
    const news = new Set(added.filter(isUnread));
    if (!news.size) return null;
    const messages = this.list();
    const at = messages.findIndex((message) => news.has(message));
    const before = messages.slice(0, at).findLast(({ ownMessage }) => !ownMessage);
    return at > 0 && !(before && isUnread(before)) ? messages[at] : null;
  }

  private merge(incoming: readonly Message[], isWatched = false): readonly Message[] {
    const isFirstPage = !this.list().length;
    const { messages, added } = mergeMessages(this.list(), this.upToDate(incoming));
    this.list.set(messages);
    // First, because `onLoaded` may put newer versions in their place.
    if (this.marksUnread) this.firstUnread.set(this.findFirstUnread());
    else if (!isFirstPage && !isWatched)
      this.firstUnread.update((line) => this.findNextUnread(added) ?? line);
    if (added.length) this.onLoaded(added);
    return added;
  }
}

const isUnread = ({ unread, ownMessage }: Message): boolean => unread && !ownMessage;

/** The border is left out of a page, so another message of the same moment would be lost. */
const justAfter = ({ microTime }: Message): number => (microTime + 1) / 1000;
