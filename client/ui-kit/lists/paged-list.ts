import { computed, signal } from '@angular/core';
import { LARGEST_PAGE } from '@api/page';
import { ApiError } from '@core/request/api-error';
import { type Observable, type Subscription, map, of, switchMap } from 'rxjs';

export interface PagedListOptions<T> {
  /** Yields nothing while the list may not be asked for. `limit` is the page size, or more for `refresh`. */
  fetch: (offset: number, limit: number) => Observable<T[] | ApiError> | null;
  /** Without one, the offset is the number of entries loaded, and a page with nothing new ends the list. */
  pageSize?: number;
  /** What tells entries apart, if their ids do not. */
  keyOf?: (item: T) => unknown;
  /** Called once an answer has been taken up, with the entries that it added. */
  onAnswer?: (page: T[] | ApiError, added: T[]) => void;
  /** What of a page the list takes up. */
  prepare?: (received: T[]) => T[];
  /** Entries that are not drawn: a page of them looks empty, so that nobody would scroll on. */
  isHidden?: (item: T) => boolean;
}

/** A list that grows page by page. Each new beginning drops the answer that is still under way. */
export class PagedList<T extends { id: number | string }> {
  readonly items = signal<T[]>([]);
  readonly isLoading = signal(false);
  readonly hasFailed = signal(false);
  /** Its first entries are on their way. */
  readonly isBeginning = computed(() => this.isLoading() && !this.items().length);
  private offset = 0;
  private reachedEnd = false;
  /** The next request begins at the first entry again, and its answer replaces all. */
  private isOutdated = false;
  private request?: Subscription;

  constructor(private readonly options: PagedListOptions<T>) {}

  restart(): void {
    this.offset = 0;
    this.reachedEnd = false;
    this.isOutdated = false;
    this.items.set([]);
    this.load();
  }

  /**
   * Fetches all pages again in one, and shows the old ones until it comes: readers keep their place. For lists with a
   * page size, whose `fetch` heeds the limit.
   */
  refresh(): void {
    this.isOutdated = true;
    // If the answer does not come, scrolling on asks again.
    this.reachedEnd = false;
    // A page that was on its way, or failed, comes with them.
    this.load(this.isLoading() || this.hasFailed() || !this.offset);
  }

  loadNext(): void {
    if (!this.reachedEnd && !this.isLoading()) this.load();
  }

  /** For an entry that the server no longer lists: the next page begins one earlier. */
  skip(): void {
    this.offset = Math.max(0, this.offset - 1);
  }

  putBack(item: T): void {
    this.items.update((items) => [item, ...items.filter(({ id }) => id !== item.id)]);
  }

  stop(): void {
    this.request?.unsubscribe();
  }

  private load(isNextWanted = true): void {
    const { pageSize = 0, prepare, isHidden, onAnswer } = this.options;
    this.stop();
    const { isOutdated } = this;
    const loaded = pageSize ? this.offset : this.items().length;
    const start = isOutdated ? 0 : loaded;
    const limit = loaded - start + (isNextWanted ? pageSize : 0);
    const page$ = this.fetchAll(start, limit);
    this.hasFailed.set(false);
    this.isLoading.set(!!page$ && isNextWanted);
    this.request = page$?.subscribe((page) => {
      this.isLoading.set(false);
      if (page instanceof ApiError) {
        this.hasFailed.set(isNextWanted);
        return onAnswer?.(page, []);
      }
      if (isOutdated) this.items.set([]);
      this.isOutdated = false;
      const added = this.newAmong(prepare?.(page) ?? page, isOutdated);
      this.offset += start + limit - loaded;
      this.reachedEnd = pageSize ? page.length < limit : !added.length;
      this.items.update((items) => [...items, ...added]);
      onAnswer?.(page, added);
      if (isHidden && page.filter(isHidden).length > page.length / 2) this.loadNext();
    });
  }

  /** `refresh` may want more than the server sends at once. */
  private fetchAll(start: number, limit: number): Observable<T[] | ApiError> | null {
    const { fetch, pageSize = 0 } = this.options;
    const page$ = fetch(start, Math.min(limit, LARGEST_PAGE));
    if (!page$) return null;
    return page$.pipe(
      switchMap((page) => {
        if (page instanceof ApiError || page.length >= limit || page.length < pageSize) return of(page);
        const rest$ = this.fetchAll(start + page.length, limit - page.length) ?? of([]);
        return rest$.pipe(map((rest) => (rest instanceof ApiError ? rest : [...page, ...rest])));
      }),
    );
  }

  /** Entries that moved since the last page come twice; a refreshed list may itself hold one twice. */
  private newAmong(page: T[], isRefreshed: boolean): T[] {
    const { keyOf = ({ id }: T) => id } = this.options;
    const known = new Set(this.items().map(keyOf));
    const entries = isRefreshed ? new Map(page.map((item) => [keyOf(item), item])).values() : page;
    return [...entries].filter((item) => !known.has(keyOf(item)));
  }
}
