import { DestroyRef, inject, Injectable, signal } from '@angular/core';
import type { IPCFileUpload } from '@base/folder-sync';
import { ShellBridgeService } from '@core/session/shell-bridge.service';

const PAUSE_MS = 2000;

/** The uploads that the shell's file sync is running. Provided by the panel, and follows them while it is open. */
@Injectable()
export class SyncUploads {
  private readonly bridge = inject(ShellBridgeService).shellBridge;

  private readonly uploads = signal<readonly IPCFileUpload[]>([]);
  readonly list = this.uploads.asReadonly();
  /** Stays listed until the next upload begins, as the buttons below the list would vanish in between. */
  private lastDone?: IPCFileUpload;

  constructor() {
    if (!this.bridge) return;
    const listeners = [
      this.bridge.onSyncFileAdded((upload) => this.add(upload)),
      this.bridge.onUpdateSyncProgress((path, upload) => this.update(path, upload)),
    ];
    inject(DestroyRef).onDestroy(() => listeners.forEach((stop) => stop()));
    this.bridge.getCurrentSyncFiles().then(
      (running) => running.forEach((upload) => this.add(upload)),
      // Until the sync has taken over the session it answers nothing, and runs nothing.
      () => undefined,
    );
  }

  /** Those that wait for their turn are not listed. */
  controlWaiting(action: 'pause' | 'resume'): void {
    this.bridge?.[`${action}FileSync`]('');
  }

  pause(path: string): void {
    this.bridge?.pauseFileSync(path);
  }

  resume(path: string): void {
    this.bridge?.resumeFileSync(path);
  }

  /** The shell reports a cancelled upload as failed, which would offer to resume what is over. */
  cancel(path: string): void {
    this.bridge?.cancelFileSync(path);
    this.update(path, undefined);
  }

  /** A file that is tried again takes the place of its failed upload. */
  private add(upload: IPCFileUpload): void {
    this.dropLastDone();
    if (!this.list().some(({ filePath }) => filePath === upload.filePath))
      this.uploads.update((list) => [...list, upload]);
    this.update(upload.filePath, upload);
  }

  private update(path: string, upload: IPCFileUpload | undefined): void {
    const isDone = upload?.uploadProgress === 100;
    const [first, ...others] = this.list();
    if (isDone && first?.filePath === path && !others.length) {
      this.lastDone = first;
      setTimeout(() => this.lastDone === first && this.dropLastDone(), PAUSE_MS);
      return;
    }
    const latest = upload && !isDone ? [upload] : [];
    this.uploads.update((list) => list.flatMap((listed) => (listed.filePath === path ? latest : [listed])));
  }

  private dropLastDone(): void {
    this.uploads.update((list) => list.filter((upload) => upload !== this.lastDone));
    this.lastDone = undefined;
  }
}
