/*
 * Fetches lists of GIFs and the GIFs themselves from an outside service. Both list calls share one
 * query builder, and everything passes through `get`, which sets a time limit and turns any
 * failure into an `ApiError` value. Callers therefore test the value they receive and need no
 * error handler. Answers are reduced to the few fields the app uses, one result for each element
 * received.
 */
import { Injectable } from '@angular/core';
import { settings } from '@core/environment/settings';
import { text, type Json } from '@core/models/reading';
import { ApiError } from '@core/request/api-error';
import { catchError, type Observable, of, timeout } from 'rxjs';
import { fromFetch } from 'rxjs/fetch';

export interface GifRendition {
  url: string;
  /** The service writes numbers as text. */
  width: string;
  height: string;
}

export interface GifItem {
  preview: GifRendition;
  full: GifRendition;
  /** The service's slug. */
  name: string;
}

/** One element of an answer. One that lacks a rendition has no GIF, but counts when pages are counted. */
export interface GifResult {
  id: string;
  gif?: GifItem;
}

const ANSWER_TIMEOUT_MS = 20_000;
/**
 * Longer than for a list, as the limit covers reading the whole file.
 */
const DOWNLOAD_TIMEOUT_MS = 120_000;

/** Asks the outside GIF service. Its address and key are settings. */
@Injectable({ providedIn: 'root' })
export class GiphyService {
  /**
   * The paths begin with a slash, so slashes at the end of the setting are cut off to avoid
   * doubling them.
   */
  private readonly host = settings().gifHost.replace(/\/+$/, '');
  private readonly apiKey = settings().gifApiKey;
  /**
   * False when either setting is empty.
   */
  readonly isConfigured = !!this.host && !!this.apiKey;

  trending(offset = 0, limit = 25): Observable<GifResult[] | ApiError> {
    return this.list('/v1/gifs/trending', {}, offset, limit);
  }

  search(q: string, offset = 0, limit = 25): Observable<GifResult[] | ApiError> {
    return this.list('/v1/gifs/search', { q }, offset, limit);
  }

  /**
   * Uses the address from the list answer as it stands, without adding the key.
   */
  download({ full }: GifItem): Observable<Blob | ApiError> {
    return get(full.url, DOWNLOAD_TIMEOUT_MS, (response) => response.blob());
  }

  private list(path: string, fields: object, offset: number, limit: number) {
    // `URLSearchParams` escapes the term, so "a&b" stays one value.
    const query = new URLSearchParams({
      api_key: this.apiKey,
      ...fields,
      limit: `${limit}`,
      offset: `${offset}`,
      rating: 'g',
    });
    return get(`${this.host}${path}?${query}`, ANSWER_TIMEOUT_MS, async (response) => {
      const { data }: { data: Json[] } = await response.json();
      // An answer without a `data` array throws here, which `get` also turns into an `ApiError`.
      return data.map(readResult);
    });
  }
}

/** The service learns neither the organisation's address nor any cookie. */
function get<T>(
  address: string,
  patience: number,
  read: (response: Response) => Promise<T>,
): Observable<T | ApiError> {
  return fromFetch(address, {
    credentials: 'omit',
    referrerPolicy: 'no-referrer',
    // Any status but 200 counts as a failure. Reading the body inside the selector keeps it within
    // the time limit, and unsubscribing aborts it.
    selector: (response) => (response.status === 200 ? read(response) : Promise.reject(new ApiError())),
  }).pipe(
    timeout(patience),
    catchError(() => of(new ApiError())),
  );
}

/**
 * Keeps an element even if it is null or incomplete, so the result list is as long as the answer
 * and offsets stay right.
 */
function readResult(json: Json | null): GifResult {
  const name = text(json?.slug);
  const { preview_gif: preview, downsized_large: full } = json?.images ?? {};
  return { id: text(json?.id) || name, gif: preview?.url && full?.url ? { preview, full, name } : undefined };
}
