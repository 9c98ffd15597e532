/** JSON with sorted members and no white space, so that equal objects give equal text. */
export function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalJson).join()}]`;
  // `JSON.stringify` gives undefined for undefined or a function, which would break the text; null
  // takes its place.
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null';
  // Undefined members are left out, so `{ b: 1, a: undefined }` and `{ b: 1 }` are the same key.
  // Names are compared by code unit, independent of the locale.
  const members = Object.entries(value)
    .filter(([, member]) => member !== undefined)
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([name, member]) => `${JSON.stringify(name)}:${canonicalJson(member)}`);
  return `{${members.join()}}`;
}

/** A map whose keys are objects, compared by content. */
export class JsonKeyMap<Key extends object, Value> {
  /**
   * Only the text of a key is kept, so changing the key object afterwards does not move its entry.
   */
  private readonly byText = new Map<string, Value>();

  constructor(entries: Iterable<readonly [Key, Value]> = []) {
    for (const [key, value] of entries) this.set(key, value);
  }

  get(key: Key | null | undefined): Value | undefined {
    return key ? this.byText.get(canonicalJson(key)) : undefined;
  }

  has(key: Key | null | undefined): boolean {
    return !!key && this.byText.has(canonicalJson(key));
  }

  set(key: Key, value: Value): this {
    this.byText.set(canonicalJson(key), value);
    return this;
  }

  delete(key: Key): boolean {
    return this.byText.delete(canonicalJson(key));
  }

  keys(): Key[] {
    return this.entries().map(([key]) => key);
  }

  entries(): [Key, Value][] {
    // Keys are parsed anew on each call: they equal the originals in content but not in identity,
    // and must survive a round trip through JSON. The array is a snapshot, so changes made during
    // a loop do not show in it.
    return [...this.byText].map(([text, value]) => [JSON.parse(text) as Key, value]);
  }

  forEach(visit: (value: Value, key: Key, map: this) => void): void {
    for (const [key, value] of this) visit(value, key, this);
  }

  [Symbol.iterator](): Iterator<[Key, Value]> {
    return this.entries().values();
  }
}

export class DefaultMap<Key extends object, Value> extends JsonKeyMap<Key, Value> {
  constructor(private readonly create: () => Value) {
    super();
  }

  getOrCreate(key: Key): Value {
    // Asks `has` instead of testing the value, so a stored undefined is not replaced.
    if (!this.has(key)) this.set(key, this.create());
    return this.get(key)!;
  }
}
