/**
 * Work that is done once and shared by everybody who asks for it, also while it is still under way.
 * What failed or found nothing is not kept: the next one who asks tries again.
 */
export class PromiseCache<Key, Value> {
  private readonly entries = new Map<Key, Promise<Value | null>>();

  get size(): number {
    return this.entries.size;
  }

  has(key: Key): boolean {
    return this.entries.has(key);
  }

  get(key: Key, work: () => Promise<Value | null>): Promise<Value | null> {
    const known = this.entries.get(key);
    if (known) return known;
    const entry = work();
    this.entries.set(key, entry);
    const forget = () => {
      if (this.entries.get(key) === entry) this.entries.delete(key);
    };
    entry.then((value) => value ?? forget(), forget);
    return entry;
  }

  set(key: Key, value: Value): void {
    this.entries.set(key, Promise.resolve(value));
  }

  delete(key: Key): void {
    this.entries.delete(key);
  }
}
