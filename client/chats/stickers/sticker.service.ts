/*
 * Loads the sticker catalogue and answers which stores there are and whether a sticker is known.
 * Both questions first call loadWhenDue, which starts a request only if none is running or done
 * and the pause after a failure is over. The JSON is indexed into maps, the style sheet is added,
 * and only then does the catalogue signal change, which updates the computed values that read it.
 */
import { Injectable, signal } from '@angular/core';
import { getAppBaseUrl } from '@base/utils';
import { type ComponentLog, LOG } from '@core/logging/log';

export interface Sticker {
  id: string;
  category: string;
  /**
   * Positions 2, none and 1 are sorted as 1, 2, none. Two entries without one compare as equal and
   * keep their order.
   */
  position?: number;
}

export interface StickerCategory {
  id: string;
  /** By language code. */
  name?: Partial<Record<string, string>>;
  position?: number;
  /**
   * Filled by readCatalogue from the separate sticker list; what the file has here is replaced.
   */
  stickers: Sticker[];
}

export interface StickerStore {
  id: string;
  /** By language code. */
  name?: Partial<Record<string, string>>;
  position?: number;
  categories: StickerCategory[];
}

const CATALOGUE = 'assets/const/sticker.json';
/** Gives each sticker's class its picture and size. */
const STYLE_SHEET = 'assets/stickers/sticker.css';
const TIMEOUT_MS = 20_000;
const RETRY_PAUSE_MS = 10_000;

/** Those without a position come last. */
export const byPosition = <T extends { position?: number }>(entries: Iterable<T>): T[] =>
  [...entries].sort((a, b) => (a.position ?? Number.MAX_VALUE) - (b.position ?? Number.MAX_VALUE));

/**
 * The edition's sticker catalogue, fetched when it is first asked. The answers read a signal, so a bubble that is drawn
 * again has its final height at once.
 */
@Injectable({ providedIn: 'root' })
export class StickerService {
  private readonly catalogue = signal<ReturnType<typeof readCatalogue> | undefined>(undefined);
  /**
   * Zero makes the first question load at once. Infinity blocks further requests while one is
   * running and after a success.
   */
  private nextAttemptAt = 0;

  /** Empty until the catalogue has been read. */
  getStickerStores(): ReadonlyMap<string, StickerStore> {
    this.loadWhenDue();
    return this.catalogue()?.stickerStoresMap ?? new Map();
  }

  /** Undefined until the catalogue has been read; false if it could not be. */
  isStickerAvailable(id: string): boolean | undefined {
    this.loadWhenDue();
    return this.catalogue()?.stickersMap.has(id);
  }

  @LOG('StickerService')
  getLog(): Promise<ComponentLog> {
    const maps = Object.entries(this.catalogue() ?? {});
    return Promise.resolve(
      Object.fromEntries(maps.map(([name, map]) => [name, Object.fromEntries<unknown>(map)])),
    );
  }

  private loadWhenDue(): void {
    if (Date.now() < this.nextAttemptAt) return;
    this.nextAttemptAt = Infinity;
    fetch(getAppBaseUrl() + CATALOGUE, { signal: AbortSignal.timeout(TIMEOUT_MS) })
      .then(async (response) => {
        const catalogue = readCatalogue(await response.json());
        // Awaited before the signal is set, so that stickers have their size when they are first
        // drawn. If the style sheet fails, the whole attempt counts as failed.
        if (catalogue.stickersMap.size) await addStyleSheet();
        this.catalogue.set(catalogue);
      })
      .catch((error: unknown) => {
        console.error('[ERROR] StickerService.load the catalogue could not be read', error);
        // Must precede the signal change, because readers that compute again call loadWhenDue at
        // once. No timer retries: the first question after the pause does.
        this.nextAttemptAt = Date.now() + RETRY_PAUSE_MS;
        this.catalogue.set(readCatalogue({}));
      });
  }
}

function readCatalogue({ stores = [], stickers = [] }: { stores?: StickerStore[]; stickers?: Sticker[] }) {
  const stickerStoresMap = new Map<string, StickerStore>();
  const stickerCategoriesMap = new Map<string, StickerCategory>();
  for (const store of stores) {
    // The copies go into both maps, so a sticker pushed through the category map shows up in its
    // store, too.
    const categories = (store.categories ?? []).map((category) => ({ ...category, stickers: [] }));
    for (const category of categories) stickerCategoriesMap.set(category.id, category);
    stickerStoresMap.set(store.id, { ...store, categories });
  }
  // A sticker of an unknown category appears in no store, but is still available by its id.
  for (const sticker of stickers) stickerCategoriesMap.get(sticker.category)?.stickers.push(sticker);
  const stickersMap = new Map(stickers.map((sticker) => [sticker.id, sticker]));
  return { stickerStoresMap, stickerCategoriesMap, stickersMap };
}

function addStyleSheet(): Promise<unknown> {
  const link = Object.assign(document.createElement('link'), {
    rel: 'stylesheet',
    href: getAppBaseUrl() + STYLE_SHEET,
  });
  document.head.append(link);
  return new Promise((onload, onerror) => Object.assign(link, { onload, onerror }));
}
