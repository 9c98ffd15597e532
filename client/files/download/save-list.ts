import type { SavedFile } from '@base/shell-bridge';
import { BehaviorSubject } from 'rxjs';

export enum DownloadStatusEnum {
  Running = 'running',
  Canceled = 'canceled',
  Error = 'error',
}

/** A save as the transfer panel shows it. */
export interface DownloadEntry {
  readonly name: string;
  readonly ext: string;
  /** Percent; 100 means that the file is saved. */
  readonly progress$: BehaviorSubject<number>;
  /** Set it to `Canceled` to stop the save and to remove the entry. */
  readonly status$: BehaviorSubject<DownloadStatusEnum>;
  /** Where the desktop program has put it, once it is saved. */
  saved?: SavedFile;
}

export interface SaveControls {
  signal: AbortSignal;
  report(bytes: number, total: number): void;
}

/** Saves of one kind. Each ends exactly once: done, failed or cancelled. */
export class SaveList {
  readonly entries = new Map<string, DownloadEntry>();
  /** How many are running. Also emits when an entry is removed. */
  readonly running$ = new BehaviorSubject(0);

  /** Resolves to whether the work was done rather than cancelled, and rejects with its failure. */
  async run(
    key: string,
    { name, ext }: Pick<DownloadEntry, 'name' | 'ext'>,
    work: (controls: SaveControls) => Promise<SavedFile | undefined>,
  ): Promise<boolean> {
    const progress$ = new BehaviorSubject(0);
    const status$ = new BehaviorSubject(DownloadStatusEnum.Running);
    const aborter = new AbortController();
    let isRunning = true;
    const end = () => {
      const running = this.running$.value - Number(isRunning);
      isRunning = false;
      this.running$.next(running);
    };
    const report = (bytes: number, total: number) => {
      const percent = total > 0 ? Math.min(99, Math.ceil((bytes / total) * 100)) : 0;
      if (percent !== progress$.value) progress$.next(percent);
    };
    status$.subscribe((status) => {
      if (status !== DownloadStatusEnum.Canceled) return;
      aborter.abort();
      if (this.entries.get(key)?.status$ === status$) this.entries.delete(key);
      end();
    });

    const entry: DownloadEntry = { name, ext, progress$, status$ };
    this.entries.set(key, entry);
    this.running$.next(this.running$.value + 1);
    try {
      entry.saved = await work({ signal: aborter.signal, report });
      progress$.next(100);
      return !aborter.signal.aborted;
    } catch (error) {
      if (aborter.signal.aborted) return false;
      status$.next(DownloadStatusEnum.Error);
      throw error;
    } finally {
      end();
    }
  }
}
