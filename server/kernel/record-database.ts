import { open, type Database, type RootDatabase } from 'lmdb';
import { unixNow } from './clock';
import type { Id, Table } from './table';

type AnyTable = Pick<Table<{ id: Id }>, 'name' | 'highestId' | 'get'>;

/**
 * The tables' records in LMDB. A record's key is its position in the order of insertion, so that tables come back in
 * the order in which they were filled, and ids of any length work.
 */
export class RecordDatabase {
  private readonly root: RootDatabase;
  private readonly records: Database<string, number>;
  private readonly highestIds: Database<number, string>;
  private readonly times: Database<number, 'written'>;

  /** By table name and id. */
  private readonly positions = new Map<string, number>();
  private lastPosition = 0;
  /** By position. An entry without id removes its record. */
  private pending = new Map<number, { table: AnyTable; id?: Id }>();
  private writing: Promise<void> = Promise.resolve();

  constructor(path: string) {
    // Without overlapping, a transaction resolves only once it is synced to the disk.
    this.root = open({ path, overlappingSync: false });
    this.records = this.root.openDB({ name: 'records', encoding: 'string' });
    this.highestIds = this.root.openDB({ name: 'highestIds' });
    this.times = this.root.openDB({ name: 'times' });
  }

  loadInto(tables: ReadonlyMap<string, Table<{ id: Id }>>): void {
    for (const { key, value } of this.records.getRange()) {
      const [name, record] = JSON.parse(value) as [string, { id: Id }];
      tables.get(name)?.load(record);
      this.positions.set(nameOf(name, record.id), key);
      this.lastPosition = key;
    }
    // This may be a backup that was put back. Open windows then hold records that are newer than it, and would take a
    // new one with the same number for theirs. A table gets fewer than one record a second, so this passes them all.
    const skipped = Math.max(0, unixNow() - (this.times.get('written') ?? unixNow()));
    this.root.transactionSync(() => {
      for (const table of tables.values()) {
        table.restore({ highest: (this.highestIds.get(table.name) ?? 0) + skipped, records: [] });
        this.highestIds.putSync(table.name, table.highestId);
      }
      this.times.putSync('written', unixNow());
    });
  }

  noteChange(table: AnyTable, id: Id): void {
    const name = nameOf(table.name, id);
    const position = this.positions.get(name) ?? ++this.lastPosition;
    const exists = table.get(id) !== undefined;
    if (exists) this.positions.set(name, position);
    else this.positions.delete(name);
    this.pending.set(position, exists ? { table, id } : { table });
  }

  flush(): Promise<void> {
    return (this.writing = this.writing.catch(() => undefined).then(() => this.writePending()));
  }

  async close(): Promise<void> {
    await this.flush();
    await this.root.close();
  }

  private async writePending(): Promise<void> {
    if (!this.pending.size) return;
    const changes = this.pending;
    this.pending = new Map();
    const texts = new Map<number, string | null>();
    const highestIds = new Map<string, number>();
    const unwritable: unknown[] = [];
    for (const [position, { table, id }] of changes) {
      highestIds.set(table.name, table.highestId);
      try {
        texts.set(position, id === undefined ? null : JSON.stringify([table.name, table.get(id)]));
      } catch (error) {
        // Trying it again would make every later write fail as well.
        unwritable.push(error);
      }
    }
    try {
      await this.root.childTransaction(() => {
        for (const [position, text] of texts)
          if (text === null) this.records.removeSync(position);
          else this.records.putSync(position, text);
        for (const [name, highest] of highestIds) this.highestIds.putSync(name, highest);
        this.times.putSync('written', unixNow());
      });
    } catch (error) {
      // A full disk, say: the next write takes these changes along.
      this.pending = new Map([...changes, ...this.pending]);
      throw error;
    }
    if (unwritable.length) throw new AggregateError(unwritable, 'Some records could not be written');
  }
}

const nameOf = (table: string, id: Id): string => `${table}/${JSON.stringify(id)}`;
