import { ApiError } from '@core/request/api-error';
import { type Query } from '@core/request/query';
import { Observable, firstValueFrom } from 'rxjs';

/** However much is asked for, one answer holds no more. */
export const LARGEST_PAGE = 1000;
/** A server may also send fewer than asked for, but fewer than these only at the end of a list. */
export const SMALLEST_PAGE = 20;
/** No list is as long. A server that reaches this offset sends the same page again and again. */
export const ENDLESS = 200_000;

/**
 * One page of a list from which records may have been left out. The next offset and the end of the list follow
 * from what the server sent: a page that lost a record is shorter without being the last one.
 */
export interface Page<T> {
  items: T[];
  received: number;
}

/**
 * Every page in turn from an offset on, until one can only be the last; a failed page or an endless list fails the whole.
 * A plain list is a page from which nothing was left out.
 */
export async function allPages<T>(
  fetch: (offset: number) => Observable<Page<T> | T[] | ApiError>,
  offset = 0,
  query: Query = firstValueFrom,
): Promise<T[] | ApiError> {
  const all: T[] = [];
  while (offset < ENDLESS) {
    const answer = await query(fetch(offset));
    if (answer instanceof ApiError) return answer;
    const { items, received } = Array.isArray(answer) ? { items: answer, received: answer.length } : answer;
    all.push(...items);
    if (received < SMALLEST_PAGE) return all;
    offset += received;
  }
  return new ApiError();
}
