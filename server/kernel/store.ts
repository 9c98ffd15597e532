import {
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { open, rename } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { RecordDatabase } from './record-database';
import { Table, type Id, type TableDump } from './table';

const LOCK = 'lock';

/** Removed when the process ends, unless their store was closed before. */
const temporaryFolders = new Set<string>();
process.once('exit', () => temporaryFolders.forEach(removeTemporary));

/** All tables. They are read from memory and, when there is a data folder, written through to a database in it. */
export class Store {
  private readonly tables = new Map<string, Table<{ id: Id }>>();
  private database?: RecordDatabase;
  private temporaryFolder?: string;

  /** With `dataFolder` null, nothing outlives the store. */
  constructor(private readonly dataFolder: string | null) {
    if (dataFolder) mkdirSync(dataFolder, { recursive: true, mode: 0o700 });
  }

  get isEmpty(): boolean {
    return [...this.tables.values()].every((table) => table.size === 0);
  }

  table<T extends { id: Id }>(name: string): Table<T> {
    if (this.tables.has(name)) throw new Error(`Two tables are called ${name}`);
    const table: Table<T> = new Table<T>(name, (id) => this.database?.noteChange(table, id));
    this.tables.set(name, table as unknown as Table<{ id: Id }>);
    return table;
  }

  /** A folder for what is too large for a table. Its files must be replaced, never changed in place: see `copy`. */
  folder(name: string): string {
    const path = join(this.dataFolder ?? (this.temporaryFolder ??= createTemporary()), name);
    mkdirSync(path, { recursive: true, mode: 0o700 });
    return path;
  }

  /** Reads what is on disk. Called once, after all tables exist. */
  load(): void {
    if (!this.dataFolder) return;
    lock(this.dataFolder);
    this.database = new RecordDatabase(join(this.dataFolder, 'records.mdb'));
    this.database.loadInto(this.tables);
  }

  /** Takes over the records and files of a store without data folder. The two share nothing afterwards. */
  copy(source: Store): void {
    for (const [name, table] of source.tables)
      this.tables.get(name)?.restore(JSON.parse(JSON.stringify(table.dump())) as TableDump);
    const root = source.temporaryFolder;
    if (!root) return;
    for (const entry of readdirSync(root, { recursive: true, withFileTypes: true }))
      if (entry.isFile())
        linkSync(
          join(entry.parentPath, entry.name),
          join(this.folder(relative(root, entry.parentPath)), entry.name),
        );
  }

  /** Resolves once everything changed so far is on disk. Changes that come together share one transaction. */
  async flush(): Promise<void> {
    await this.database?.flush();
  }

  async close(): Promise<void> {
    await this.database?.close();
    if (this.dataFolder) rmSync(join(this.dataFolder, LOCK), { force: true });
    if (this.temporaryFolder) removeTemporary(this.temporaryFolder);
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

function createTemporary(): string {
  const folder = mkdtempSync(join(tmpdir(), 'tolvarin-'));
  temporaryFolders.add(folder);
  return folder;
}

function removeTemporary(folder: string): void {
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
  temporaryFolders.delete(folder);
}

/** The port or the data folder is taken, as the message tells whoever starts the server. */
export class InUse extends Error {}

/** Two servers on one folder would undo each other's changes. A lock left by a crash is ignored. */
function lock(folder: string): void {
  const path = join(folder, LOCK);
  const holder = existsSync(path) ? Number(readFileSync(path, 'utf8')) : 0;
  if (holder && holder !== process.pid && isRunning(holder)) {
    // After a crash and a restart of the machine, the number may be that of any other program.
    throw new InUse(
      `Another server (process ${holder}) uses ${folder}. Stop it first. If that process is no server, delete ${path}`,
    );
  }
  writeFileSync(path, String(process.pid));
}

function isRunning(processId: number): boolean {
  try {
    return process.kill(processId, 0);
  } catch {
    return false;
  }
}
