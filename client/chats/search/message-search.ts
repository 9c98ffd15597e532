import { signal } from '@angular/core';
import { searchable } from '@base/text/searching';
import type { Message } from '@core/models/chats/message';
import { ApiError } from '@core/request/api-error';
import type { MessageChange } from '../message-view/history/message-changes';

export interface Slice {
  /** Newest first. */
  messages: readonly Message[];
  isLast: boolean;
}

/** The messages that one search goes through. */
export interface SearchSource {
  /** After a failure the same slice is asked for again. */
  nextSlice(): Promise<Slice | ApiError>;
  /** What a reader sees of a message's text. */
  textOf(message: Message): string | Promise<string>;
  withoutDeleted(matches: readonly Message[]): Promise<readonly Message[]>;
}

/** "paused" means that there may be more hits, which `loadMore` looks for. */
export type SearchState = 'idle' | 'searching' | 'paused' | 'done' | 'failed';

/** More than fill a window. */
const HITS_PER_STEP = 30;

interface Run {
  source: SearchSource;
  words: string[];
  /**
   * Messages that arrive during a search move the later slices, which then repeat some. A chat that the cache holds in
   * part comes from there and from the server.
   */
  seen: Set<number>;
  /** Matches that are not shown yet. */
  waiting: Message[];
  isExhausted: boolean;
}

/** Finds the messages that hold every word of a term, a few at a time. The term never leaves this class. */
export class MessageSearch {
  readonly hits = signal<readonly Message[]>([]);
  readonly state = signal<SearchState>('idle');
  private run?: Run;

  /** `wanted` hits at once, where there are as many. */
  async start(term: string, source: SearchSource, wanted = HITS_PER_STEP): Promise<void> {
    this.clear();
    const words = searchable(term).split(/\s+/).filter(Boolean);
    if (!words.length) return;
    this.run = { source, words, seen: new Set(), waiting: [], isExhausted: false };
    await this.loadMore(wanted);
  }

  async loadMore(count = HITS_PER_STEP): Promise<void> {
    const { run } = this;
    if (!run || this.state() === 'searching' || this.state() === 'done') return;
    this.state.set('searching');
    const state = await this.findHits(run, this.hits().length + count);
    if (run === this.run) this.state.set(state);
  }

  clear(): void {
    this.run = undefined;
    this.hits.set([]);
    this.state.set('idle');
  }

  apply({ concerns, apply }: MessageChange): void {
    const changed = (messages: readonly Message[]) =>
      messages
        .map((message) => (concerns(message) ? apply(message) : message))
        .filter(({ deleted }) => !deleted);
    if (this.run) this.run.waiting = changed(this.run.waiting);
    if (this.hits().some(concerns)) this.hits.update(changed);
  }

  private async findHits(run: Run, wanted: number): Promise<SearchState> {
    while (run === this.run) {
      if (!run.waiting.length && run.isExhausted) return 'done';
      if (this.hits().length >= wanted) break;
      if (run.waiting.length) {
        const hits = await run.source.withoutDeleted(run.waiting.splice(0, HITS_PER_STEP));
        if (run === this.run) this.hits.update((shown) => [...shown, ...hits]);
      } else if (!(await matchNextSlice(run))) return 'failed';
    }
    return 'paused';
  }
}

async function matchNextSlice(run: Run): Promise<boolean> {
  const slice = await run.source.nextSlice();
  if (slice instanceof ApiError) return false;
  const fresh = slice.messages.filter(({ id }) => !run.seen.has(id) && run.seen.add(id));
  const texts = await Promise.all(fresh.map(async (message) => searchable(await run.source.textOf(message))));
  run.waiting = fresh.filter((_, at) => run.words.every((word) => texts[at].includes(word)));
  run.isExhausted = slice.isLast;
  return true;
}
