import { computed, inject, Injectable, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { searchable } from '@base/text/searching';
import { type EmojiCategory, type EmojiTable, emojiTablePath } from '@base/text/emoji-table';
import { getAppBaseUrl } from '@base/utils';
import { TolvarinService } from '@core/session/tolvarin.service';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';

export interface Emoji {
  code: string;
  /** In lower case. */
  name: string;
  category: EmojiCategory;
  /** Its place in the sprite sheet. */
  cell: number;
}

const TIMEOUT_MS = 20_000;

/** Finds emoji by the words of their names, and remembers how often the user has picked each. */
@Injectable({ providedIn: 'root' })
export class EmojiSearchService {
  private readonly language = toSignal(inject(TolvarinService).userLanguage$);

  @persistedField(StorageKey.EmojiUsageHistory) accessor emojiUsage: Record<string, number> = {};
  private readonly isWanted = signal(false);
  /** There are no Arabic names. */
  private readonly indexLang = computed(() => (this.language() === 'de' ? 'de' : 'en'));
  private readonly table = resource({
    params: () => (this.isWanted() ? this.indexLang() : undefined),
    loader: ({ params }) => fetchEmojis(params),
  });
  /** In the order of the picker; empty until `load` has succeeded. */
  readonly all = computed(() => (this.table.hasValue() ? this.table.value() : []));
  readonly isLoading = this.table.isLoading;
  readonly hasFailed = computed(() => !!this.table.error() && !this.table.isLoading());

  /** Fetches the names when they are first needed, and again after a failure. */
  load(): void {
    this.isWanted.set(true);
    if (this.hasFailed()) this.table.reload();
  }

  /** The emoji whose names hold every word of the query, whole or as a piece of a word, in any order. */
  search(query: string): Emoji[] {
    const words = searchable(query).match(/[^\s,_-]+/g);
    // These two separate the words of a name, so no word contains them.
    if (!words || /[:.]/.test(query)) return [];
    return this.all().filter(({ name }) => words.every((word) => searchable(name).includes(word)));
  }

  /** The most often picked first, then the others by name. */
  searchSorted(query: string): Emoji[] {
    const usage = this.emojiUsage ?? {};
    const { compare } = new Intl.Collator(this.indexLang());
    return this.search(query).sort((a, b) =>
      usage[a.code] || usage[b.code] ? (usage[b.code] ?? 0) - (usage[a.code] ?? 0) : compare(a.name, b.name),
    );
  }

  recordUsage(code: string): void {
    this.emojiUsage = { ...this.emojiUsage, [code]: (this.emojiUsage?.[code] ?? 0) + 1 };
  }
}

async function fetchEmojis(language: string): Promise<Emoji[]> {
  const response = await fetch(getAppBaseUrl() + emojiTablePath(language), {
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  const table: EmojiTable = await response.json();
  let cell = 0;
  return table.flatMap(({ category, emoji }) =>
    emoji.map(([code, name]) => ({ code, name: name.toLowerCase().trim(), category, cell: cell++ })),
  );
}
