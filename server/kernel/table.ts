export type Id = number | string;

interface Listener<T> {
  changed(record: T): void;
  removed(id: Id): void;
}

/**
 * Records of one kind in memory, kept in the order in which they came.
 * Records are handed out read-only: change them with `update`, so that the change reaches the disk.
 */
export class Table<T extends { id: Id }> {
  private readonly records = new Map<Id, T>();
  private readonly listeners: Listener<T>[] = [];
  private highest = 0;

  constructor(
    readonly name: string,
    private readonly onChange: (id: Id) => void,
  ) {}

  get size(): number {
    return this.records.size;
  }

  get highestId(): number {
    return this.highest;
  }

  get(id: T['id'] | null | undefined): Readonly<T> | undefined {
    return id == null ? undefined : this.records.get(id);
  }

  all(): Readonly<T>[] {
    return [...this.records.values()];
  }

  find(test: (record: Readonly<T>) => boolean): Readonly<T> | undefined {
    for (const record of this.records.values()) if (test(record)) return record;
    return undefined;
  }

  filter(test: (record: Readonly<T>) => boolean): Readonly<T>[] {
    return this.all().filter(test);
  }

  /** Stores a new record under the next number; a number is never used twice, also after a restart. */
  add(record: Omit<T, 'id'>): Readonly<T> {
    return this.put({ id: this.highest + 1, ...record } as unknown as T);
  }

  /** Stores a record under its own id, in place of an older one. */
  put(record: T): Readonly<T> {
    this.load(record);
    this.onChange(record.id);
    return record;
  }

  /** Changes the stored record itself: whoever holds it sees the new values. */
  update(record: Readonly<T>, changes: Partial<Omit<T, 'id'>>): Readonly<T> {
    const stored = this.records.get(record.id);
    if (!stored) throw new Error(`${this.name} has no record ${record.id}`);
    return this.put(Object.assign(stored, changes));
  }

  delete(id: T['id']): boolean {
    if (!this.records.delete(id)) return false;
    for (const listener of this.listeners) listener.removed(id);
    this.onChange(id);
    return true;
  }

  /** Groups the records by a key and keeps the groups current. A record without key is in no group. */
  index<K extends Id>(keyOf: (record: Readonly<T>) => K | null | undefined): Index<T, K> {
    const index = new Index<T, K>(keyOf);
    for (const record of this.records.values()) index.changed(record);
    this.listeners.push(index);
    return index;
  }

  /** For the store only: takes a record that is already on disk. */
  load(record: T): void {
    this.records.set(record.id, record);
    if (typeof record.id === 'number' && record.id > this.highest) this.highest = record.id;
    for (const listener of this.listeners) listener.changed(record);
  }

  /** For the store only: everything needed to build the table again. */
  dump(): TableDump {
    return { highest: this.highest, records: this.all() };
  }

  restore(dump: TableDump): void {
    for (const record of dump.records as T[]) this.load(record);
    this.highest = Math.max(this.highest, dump.highest);
  }
}

export interface TableDump {
  highest: number;
  records: readonly unknown[];
}

export class Index<T extends { id: Id }, K extends Id> implements Listener<T> {
  private readonly groups = new Map<K, Map<Id, T>>();
  private readonly keys = new Map<Id, K>();

  constructor(private readonly keyOf: (record: Readonly<T>) => K | null | undefined) {}

  /** The records of one key, oldest first. */
  get(key: K): Readonly<T>[] {
    return [...(this.groups.get(key)?.values() ?? [])];
  }

  first(key: K): Readonly<T> | undefined {
    return this.groups.get(key)?.values().next().value;
  }

  count(key: K): number {
    return this.groups.get(key)?.size ?? 0;
  }

  changed(record: T): void {
    const key = this.keyOf(record);
    const former = this.keys.get(record.id);
    if (former !== undefined && former !== key) this.removed(record.id);
    if (key == null) return;
    this.keys.set(record.id, key);
    const group = this.groups.get(key);
    if (group) group.set(record.id, record);
    else this.groups.set(key, new Map([[record.id, record]]));
  }

  removed(id: Id): void {
    const key = this.keys.get(id);
    if (key === undefined) return;
    this.keys.delete(id);
    const group = this.groups.get(key);
    group?.delete(id);
    if (group?.size === 0) this.groups.delete(key);
  }
}
