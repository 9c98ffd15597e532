import { type Signal, computed, effect, inject, untracked } from '@angular/core';
import { ApiError } from '@core/request/api-error';
import { PagedList } from '@kit/lists/paged-list';
import { type Observable, map } from 'rxjs';
import { MessageSelectionService } from '../actions/message-selection.service';
import { PEOPLE_PER_PAGE, type PersonEntry } from './people-list.component';

interface PeopleSource<T> {
  fetch: (messageId: number, offset: number, limit: number) => Observable<T[] | ApiError>;
  toEntry: (record: T) => PersonEntry;
  failureLog: string;
  /** The list is loaded again when this changes. */
  version?: Signal<unknown>;
}

/** A list of people for the selected message. Each message gets its own, so a late page never lands in another's. */
export function selectedMessageList<T>(source: PeopleSource<T>): Signal<PagedList<PersonEntry>> {
  const { message } = inject(MessageSelectionService);
  const id = computed(() => message()?.id);
  const read = (page: T[] | ApiError) => {
    if (!(page instanceof ApiError)) return page.map(source.toEntry);
    console.error(source.failureLog);
    return page;
  };
  const list = computed(() => {
    const messageId = id();
    return new PagedList<PersonEntry>({
      pageSize: PEOPLE_PER_PAGE,
      fetch: (offset) =>
        messageId ? source.fetch(messageId, offset, PEOPLE_PER_PAGE).pipe(map(read)) : null,
    });
  });
  effect((onCleanup) => {
    const current = list();
    source.version?.();
    untracked(() => current.restart());
    onCleanup(() => current.stop());
  });
  return list;
}
