import { mkdirSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { open, rename, type FileHandle } from 'node:fs/promises';
import { join } from 'node:path';
import { Table, type Change, type Id, type TableDump } from './table';

const SNAPSHOT = 'state.jsonl';
const LOCK = 'lock';
/** A journal longer than this is folded into a new snapshot. */
const JOURNAL_LIMIT = 32 * 1024 * 1024;

/**
 * All tables, in memory and, when there is a data folder, on disk: a snapshot and a journal of what
 * changed since. The snapshot's first line names the journal that belongs to it, so a crash at any
 * moment leaves a matching pair behind.
 */
export class Store {
  private readonly tables = new Map<string, Table<{ id: Id }>>();
  private pending: Change[] = [];
  private writing: Promise<void> = Promise.resolve();
  private generation = 0;
  private journal?: FileHandle;
  private journalSize = 0;
  /** A write began and did not end well: the journal may hold half a line, only a new snapshot helps. */
  private torn = false;

  /** `folder` null keeps everything in memory. */
  constructor(private readonly folder: string | null) {
    if (folder) mkdirSync(folder, { recursive: true, mode: 0o700 });
  }

  get isEmpty(): boolean {
    return [...this.tables.values()].every((table) => table.size === 0);
  }

  table<T extends { id: Id }>(name: string): Table<T> {
    if (this.tables.has(name)) throw new Error(`Two tables are called ${name}`);
    const table = new Table<T>(name, (change) => {
      if (this.folder) this.pending.push(change);
    });
    this.tables.set(name, table as unknown as Table<{ id: Id }>);
    return table;
  }

  /** Reads what is on disk. Called once, after all tables exist. */
  async load(): Promise<void> {
    if (!this.folder) return;
    this.lock(join(this.folder, LOCK));
    const snapshot = join(this.folder, SNAPSHOT);
    if (existsSync(snapshot)) this.restore(readFileSync(snapshot, 'utf8'));
    const changes = existsSync(this.journalPath()) ? readFileSync(this.journalPath(), 'utf8') : null;
    // After an orderly start and nothing since, the snapshot is good as it is.
    if (changes === '') this.journal = await open(this.journalPath(), 'a', 0o600);
    else {
      this.replay(changes ?? '');
      await this.fold();
    }
  }

  /** The whole state as text, for `restore`. */
  dump(generation = this.generation): string {
    const lines: (TableDump | { generation: number })[] = [{ generation }];
    for (const table of this.tables.values()) lines.push(table.dump());
    return lines.map((line) => JSON.stringify(line)).join('\n') + '\n';
  }

  restore(text: string): void {
    const [head, ...dumps] = text.split('\n').filter(Boolean);
    this.generation = (JSON.parse(head) as { generation: number }).generation;
    for (const line of dumps) {
      const dump = JSON.parse(line) as TableDump;
      this.tables.get(dump.table)?.restore(dump);
    }
  }

  /** Resolves once everything changed so far is on disk. Changes that come together share one write. */
  async flush(): Promise<void> {
    if (!this.folder) return;
    this.writing = this.writing.catch(() => undefined).then(() => this.writePending());
    return this.writing;
  }

  async close(): Promise<void> {
    await this.flush();
    await this.journal?.close();
    this.journal = undefined;
    if (this.folder) rmSync(join(this.folder, LOCK), { force: true });
  }

  /** Two servers on one folder would undo each other's changes. A lock left by a crash counts for nothing. */
  private lock(path: string): void {
    const holder = existsSync(path) ? Number(readFileSync(path, 'utf8')) : 0;
    if (holder && holder !== process.pid && isRunning(holder)) {
      // After a crash and a restart of the machine, the number may be that of any other program.
      throw new Error(`${this.folder} is in use by process ${holder}. If that is no server, delete ${path}`);
    }
    writeFileSync(path, String(process.pid));
  }

  private async writePending(): Promise<void> {
    if (this.torn) return this.fold();
    if (!this.pending.length) return;
    if (!this.journal) throw new Error('The state is closed');
    const line = JSON.stringify(this.pending) + '\n';
    this.pending = [];
    this.torn = true;
    await this.journal.appendFile(line);
    await this.journal.datasync();
    this.torn = false;
    this.journalSize += line.length;
    if (this.journalSize > JOURNAL_LIMIT) await this.fold();
  }

  /** One line is what one write brought: it counts as a whole or, cut off by a crash, not at all. */
  private replay(text: string): void {
    for (const line of text.split('\n').slice(0, -1)) {
      for (const [name, record, id] of JSON.parse(line) as Change[]) {
        const table = this.tables.get(name);
        if (record) table?.load(record as { id: Id });
        else if (id !== undefined) table?.unload(id);
      }
    }
  }

  /** Writes the state aside, renames it over the old snapshot and begins an empty journal. */
  private async fold(): Promise<void> {
    this.torn = true;
    this.pending = [];
    const dump = this.dump(this.generation + 1);
    await writeAside(join(this.folder!, SNAPSHOT), dump);
    await this.journal?.close();
    rmSync(this.journalPath(), { force: true });
    this.generation++;
    this.journal = await open(this.journalPath(), 'w', 0o600);
    this.journalSize = 0;
    this.torn = false;
  }

  private journalPath(): string {
    return join(this.folder!, `journal.${this.generation}.jsonl`);
  }
}

/** Replaces a file so that a crash leaves either the old or the new one, never half of it. */
export async function writeAside(path: string, text: string | Uint8Array): Promise<void> {
  const file = await open(path + '.new', 'w', 0o600);
  try {
    await file.writeFile(text);
    await file.datasync();
  } finally {
    await file.close();
  }
  await rename(path + '.new', path);
}

function isRunning(processId: number): boolean {
  try {
    return process.kill(processId, 0);
  } catch {
    return false;
  }
}
