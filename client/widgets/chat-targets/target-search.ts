/*
 * Collects search results in two stages: the first request returns chats and people together, and
 * later ones page through people only. `search` resets all state for a new term and `loadNext`
 * continues from it, sharing the offset and the flags. Results are appended to `found`.
 */
import { DestroyRef, inject, signal } from '@angular/core';
import { SearchService } from '@api/messages/search.service';
import { UsersService } from '@api/users/users.service';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import type { Observable, Subscription } from 'rxjs';
import { type ChatTarget, inSearchOrder, targetKey } from './chat-target';

/** The first answer holds this many people, too. */
const USERS_PER_PAGE = 40;

/** The chats and people found for a term, with further people page by page. Made in an injection context. */
export class TargetSearch {
  private readonly searchApi = inject(SearchService);
  private readonly users = inject(UsersService);
  private readonly session = inject(TolvarinService);

  readonly term = signal('');
  readonly found = signal<readonly ChatTarget[]>([]);
  readonly isLoading = signal(false);
  readonly hasFailed = signal(false);
  private usersOffset = 0;
  private reachedEnd = false;
  private request?: Subscription;

  constructor() {
    inject(DestroyRef).onDestroy(() => this.request?.unsubscribe());
  }

  search(term: string): void {
    if (term === this.term()) return;
    // Without this, a late answer for the old term would be added to the new term's results.
    this.request?.unsubscribe();
    this.term.set(term);
    this.found.set([]);
    this.isLoading.set(false);
    this.hasFailed.set(false);
    this.usersOffset = 0;
    this.reachedEnd = false;
    this.loadNext();
  }

  /** After a failure it asks for the same page again. */
  loadNext(): void {
    // An empty term stops here, so `search('')` merely clears.
    if (!this.term() || this.isLoading() || this.reachedEnd) return;
    const isFirst = this.usersOffset === 0;
    this.isLoading.set(true);
    this.hasFailed.set(false);
    this.request = this.fetch(isFirst).subscribe((page) => {
      this.isLoading.set(false);
      if (page instanceof ApiError) return this.hasFailed.set(true);
      // Skipped after a failure, which is why a retry asks for the same offset. Successful pages
      // move it to 40, then 80.
      this.usersOffset += USERS_PER_PAGE;
      // The first answer mixes in chats, so its length says nothing about the end. Later, 39
      // people end the list and 40 do not.
      this.reachedEnd = !isFirst && page.length < USERS_PER_PAGE;
      const known = new Set(this.found().map(targetKey));
      // Sorted within the new page only, so rows already shown keep their places.
      const added = inSearchOrder(this.term(), page).filter((target) => !known.has(targetKey(target)));
      this.found.update((found) => [...found, ...added]);
    });
  }

  private fetch(isFirst: boolean): Observable<ChatTarget[] | ApiError> {
    if (isFirst) return this.searchApi.usersAndChats(this.term());
    return this.users.listing(this.session.company?.id ?? null, {
      limit: USERS_PER_PAGE,
      offset: this.usersOffset,
      search: this.term(),
      sorting: null,
      excludeUserIds: [this.session.userInfo?.id ?? 0],
    });
  }
}
