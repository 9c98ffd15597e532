import { EncryptedLocalStorage } from './encrypted-local-storage';
import type { StorageKey } from './storage-keys';

/**
 * Persisted values that come and go under names of their own. Each is an entry by itself, so that windows of the same
 * user add and remove without undoing each other's changes.
 */
export class PersistedCollection<T> {
  private readonly prefix: string;

  constructor(
    key: StorageKey<T>,
    private readonly storage = EncryptedLocalStorage,
  ) {
    this.prefix = `${key}/`;
  }

  /** Those of this window, and what others had stored when it was opened. */
  values(): T[] {
    return [...this.storage.CACHE]
      .filter(([key]) => key.startsWith(this.prefix))
      .map(([, value]) => value as T);
  }

  get(name: string): T | undefined {
    return this.storage.CACHE.get(this.keyOf(name)) ?? undefined;
  }

  /** Answers like `setLSVAr`. */
  set(name: string, value: T): Promise<boolean> {
    return this.storage.setLSVAr(this.keyOf(name), value);
  }

  delete(name: string): void {
    this.storage.remove(this.keyOf(name));
  }

  private keyOf(name: string): StorageKey<T> {
    return (this.prefix + name) as StorageKey<T>;
  }
}
