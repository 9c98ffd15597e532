import {
  appendFileSync,
  copyFileSync,
  existsSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { messageOf } from '../host';
import type { SyncSetup } from './sync-base';
import { SyncLogger } from './sync-logger';

const LEGACY_FILE = './src/classes/sync-module/database/sync.db';

/** Null removes the key. */
export type Change<T> = [key: string, value: T | null];

/**
 * "sync.db": tables that are held in memory and kept in a journal. Each line of the journal is one whole change.
 * It is written before `write` returns, so the step that follows may rely on it even if the process is killed.
 */
export class SyncDatabase {
  private readonly tables = new Map<string, Map<string, unknown>>();
  /** Set while the file may end in half a line. */
  private isTorn = false;

  constructor(private readonly file: string) {
    if (existsSync(LEGACY_FILE)) {
      SyncLogger.out(this, `Moving old SyncDB from "${LEGACY_FILE}" to "${file}".`);
      copyFileSync(LEGACY_FILE, file);
      rmSync(LEGACY_FILE);
    }
    if (existsSync(file)) this.load();
    else SyncLogger.out(this, `Creating new SyncDB in "${file}"`);
    this.compact();
  }

  table<T>(name: string): ReadonlyMap<string, Readonly<T>> {
    return this.rowsOf(name) as Map<string, T>;
  }

  /** Throws, and changes nothing, when the file cannot be written. */
  write<T>(name: string, changes: Change<T>[]): void {
    if (!changes.length) return;
    if (this.isTorn) this.compact();
    this.isTorn = true;
    appendFileSync(this.file, `${JSON.stringify([name, changes])}\n`);
    this.isTorn = false;
    this.apply(name, changes);
  }

  /** The syncs that were begun on this device. */
  registrations(): (SyncSetup & { id: number })[] {
    return [...this.tables].flatMap(([name, rows]) => {
      const id = /^sync\/(\d+)\/setup$/.exec(name)?.[1];
      const setup = rows.get('') as SyncSetup | undefined;
      return id && setup ? { ...setup, id: Number(id) } : [];
    });
  }

  /** Removes what is known of the files of one sync, but not that it was begun. */
  deleteFiles(syncId: number): void {
    this.clear((name) => name.startsWith(`sync/${syncId}/`) && !name.endsWith('/setup'));
  }

  /** For a sync to which the server has given another id. */
  moveSync(from: number, to: number): void {
    for (const [name, rows] of [...this.tables]) {
      if (!name.startsWith(`sync/${from}/`)) continue;
      this.tables.delete(name);
      this.tables.set(name.replace(String(from), String(to)), rows);
    }
    this.compact();
  }

  /** Removes all records of one sync. */
  deleteSync(syncId: number): void {
    const count = this.clear((name) => name.startsWith(`sync/${syncId}/`));
    SyncLogger.out(this, `removed ${count} docs from database`);
  }

  private clear(isMeant: (table: string) => boolean): number {
    let count = 0;
    for (const [name, rows] of this.tables) {
      if (!isMeant(name)) continue;
      count += rows.size;
      rows.clear();
    }
    if (count) this.compact();
    return count;
  }

  private load(): void {
    try {
      // What follows the last line break was cut off while it was written.
      const lines = readFileSync(this.file, 'utf8').split('\n').slice(0, -1);
      for (const line of lines) this.apply(...(JSON.parse(line) as [string, Change<unknown>[]]));
    } catch (error) {
      SyncLogger.error(this, `The database cannot be read and is set aside: ${messageOf(error)}`);
      this.tables.clear();
      renameSync(this.file, `${this.file}.unreadable`);
    }
  }

  private compact(): void {
    const lines = [...this.tables]
      .filter(([, rows]) => rows.size)
      .map(([name, rows]) => `${JSON.stringify([name, [...rows]])}\n`);
    this.isTorn = true;
    // After a power cut an unwritten file would be empty, and no folder be synced any more.
    writeFileSync(`${this.file}.new`, lines.join(''), { mode: 0o600, flush: true });
    renameSync(`${this.file}.new`, this.file);
    this.isTorn = false;
  }

  private apply(name: string, changes: Change<unknown>[]): void {
    const rows = this.rowsOf(name);
    for (const [key, value] of changes) {
      if (value === null) rows.delete(key);
      else rows.set(key, value);
    }
  }

  private rowsOf(name: string): Map<string, unknown> {
    return this.tables.get(name) ?? this.tables.set(name, new Map()).get(name)!;
  }
}
