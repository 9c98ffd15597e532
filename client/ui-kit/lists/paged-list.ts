import { signal } from '@angular/core';
import { ApiError } from '@core/request/api-error';
import type { Observable, Subscription } from 'rxjs';

export interface PagedListOptions<T> {
  /** Yields nothing while the list may not be asked for. */
  fetch: (offset: number) => Observable<T[] | ApiError> | null;
  pageSize: number;
  /** What of a page the list takes up. */
  prepare?: (received: T[]) => T[];
  /** Entries that are not drawn: a page of them looks empty, so that nobody would scroll on. */
  isHidden?: (item: T) => boolean;
}

/** A list that grows page by page. Each new beginning drops the answer that is still under way. */
export class PagedList<T extends { id: number }> {
  readonly items = signal<T[]>([]);
  readonly isLoading = signal(false);
  readonly hasFailed = signal(false);
  private offset = 0;
  private reachedEnd = false;
  private request?: Subscription;

  constructor(private readonly options: PagedListOptions<T>) {}

  restart(): void {
    this.offset = 0;
    this.reachedEnd = false;
    this.items.set([]);
    this.load();
  }

  loadNext(): void {
    if (!this.reachedEnd && !this.isLoading()) this.load();
  }

  /** One entry fewer stands before the next page: the server leaves it out from now on. */
  skip(): void {
    this.offset--;
  }

  putBack(item: T): void {
    this.items.update((items) => [item, ...items.filter(({ id }) => id !== item.id)]);
  }

  stop(): void {
    this.request?.unsubscribe();
  }

  private load(): void {
    const { fetch, pageSize, prepare, isHidden } = this.options;
    this.stop();
    const page$ = fetch(this.offset);
    this.hasFailed.set(false);
    this.isLoading.set(!!page$);
    this.request = page$?.subscribe((page) => {
      this.isLoading.set(false);
      if (page instanceof ApiError) return this.hasFailed.set(true);
      this.offset += pageSize;
      this.reachedEnd = page.length < pageSize;
      this.items.update((items) => withNew(items, prepare?.(page) ?? page));
      if (isHidden && page.filter(isHidden).length > page.length / 2) this.loadNext();
    });
  }
}

/** What has moved since the last page was sent comes twice. */
function withNew<T extends { id: number }>(items: T[], page: T[]): T[] {
  const known = new Set(items.map(({ id }) => id));
  return [...items, ...page.filter(({ id }) => !known.has(id))];
}
