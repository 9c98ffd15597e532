import { Injectable } from '@angular/core';

const MAX_IDLE_BYTES = 128 * 1024 ** 2;
const MAX_IDLE_ENTRIES = 300;

/** The address stays valid until it is released. */
export interface Lease {
  url: string;
  blob: Blob;
  release(): void;
}

interface Entry {
  users: number;
  aborter: AbortController;
  loading: Promise<unknown>;
  content?: { url: string; blob: Blob };
}

/**
 * The addresses of decrypted content. They outlive the rows of a list, so that scrolling back costs nothing; those that
 * nobody shows are revoked, least recently used first, once there are too many.
 */
@Injectable({ providedIn: 'root' })
export class ObjectUrlStore {
  private readonly entries = new Map<string, Entry>();

  /** Everybody who asks for one key shares one load, which stops when the last of them aborts. */
  async lease(
    key: string,
    load: (signal: AbortSignal) => Promise<Blob>,
    signal?: AbortSignal,
  ): Promise<Lease> {
    signal?.throwIfAborted();
    const entry = this.entries.get(key) ?? this.start(key, load);
    entry.users++;
    let isReleased = false;
    const release = () => {
      if (!isReleased && --entry.users === 0) this.retire(key, entry);
      isReleased = true;
    };
    signal?.addEventListener('abort', release);
    try {
      await entry.loading;
      signal?.throwIfAborted();
      return { ...entry.content!, release };
    } catch (error) {
      release();
      throw error;
    }
  }

  private start(key: string, load: (signal: AbortSignal) => Promise<Blob>): Entry {
    const aborter = new AbortController();
    const loading = load(aborter.signal).then((blob) => {
      aborter.signal.throwIfAborted();
      entry.content = { blob, url: URL.createObjectURL(blob) };
    });
    const entry: Entry = { users: 0, aborter, loading };
    this.entries.set(key, entry);
    return entry;
  }

  private retire(key: string, entry: Entry): void {
    this.entries.delete(key);
    if (!entry.content) return entry.aborter.abort();
    if (entry.content.blob.size > MAX_IDLE_BYTES) return URL.revokeObjectURL(entry.content.url);
    this.entries.set(key, entry);
    this.trim();
  }

  private trim(): void {
    let bytes = 0;
    let count = 0;
    for (const [key, { users, content }] of [...this.entries].reverse()) {
      if (users || !content) continue;
      bytes += content.blob.size;
      if (++count <= MAX_IDLE_ENTRIES && bytes <= MAX_IDLE_BYTES) continue;
      URL.revokeObjectURL(content.url);
      this.entries.delete(key);
    }
  }
}
