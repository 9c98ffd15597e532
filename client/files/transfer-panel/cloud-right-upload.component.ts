/*
 * Merges two sources of uploads, the app's own queue and the shell's file sync, into rows of one
 * shape, and lists downloads likewise. The rows are derived from signals over the services, so
 * this component holds no transfer state of its own. Each control looks at isSyncFile to send the
 * row's id to the source that knows it. The controls for all uploads must address the sync twice,
 * as its waiting files are not listed.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import type { IPCFileUpload } from '@base/folder-sync';
import { UploadFileStateEnum } from '@core/models/files/upload-chunk';
import { ActiveSidebarTypeEnum } from '@core/store/active-sidebar';
import { ButtonComponent } from '@kit/button/button.component';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { TranslatePipe } from '@ngx-translate/core';
import { combineLatest, map, merge, type Observable, of, switchMap } from 'rxjs';
import { DownloadService } from '../download/download.service';
import { type DownloadEntry, DownloadStatusEnum } from '../download/save-list';
import { SyncUploads } from '../sync/sync-uploads';
import { extensionOf, type ResumableFileUpload } from '../upload/resumable-file-upload';
import { ResumableFileUploadService } from '../upload/resumable-file-upload.service';
import { type Transfer, TransferRowComponent } from './transfer-row.component';

/**
 * Error is renamed so that it does not hide the global Error class in this module.
 */
const { Error: Failed, Finished, Paused, Uploading, Waiting } = UploadFileStateEnum;

/** The id of a sync upload is the file's path. */
type UploadRow = Transfer & { id: string; isSyncFile: boolean };

/**
 * The queue counts progress as a fraction, so 0.999 becomes 99. Rounding down keeps 100 for
 * uploads that are really complete.
 */
function uploadRow(upload: ResumableFileUpload): UploadRow {
  const {
    resumeIdentifier: id,
    name,
    ext,
    uploadState: state,
    uploadProgress,
    size,
    uploadSpeed: speed,
    isSyncFile,
    isFileLost,
  } = upload;
  return {
    id,
    isSyncFile,
    name,
    ext,
    state,
    percent: Math.floor(uploadProgress * 100),
    upload: { size, speed, isFileLost },
  };
}

/**
 * The shell already counts in percent, so nothing is multiplied here. An error outranks the
 * uploading flag, and a file with neither shows as paused. No sync row is ever Finished.
 */
function syncRow(upload: IPCFileUpload): UploadRow {
  const { filePath: id, isSyncFile, name, size, uploadSpeed: speed } = upload;
  const state = upload.uploadingError ? Failed : upload.isUploading ? Uploading : Paused;
  const percent = Math.floor(upload.uploadProgress ?? 0);
  return { id, isSyncFile, name, ext: extensionOf(name), state, percent, upload: { size, speed } };
}

/**
 * Emits once both progress and status have a value, then at each change of either. An error
 * outranks the progress: a download that fails at 100 percent shows as failed, not finished.
 */
function downloadRow$(entry: DownloadEntry): Observable<Transfer & { entry: DownloadEntry }> {
  return combineLatest([entry.progress$, entry.status$]).pipe(
    map(([percent, status]) => {
      const state = status === DownloadStatusEnum.Error ? Failed : percent === 100 ? Finished : Uploading;
      return { entry, name: entry.name, ext: entry.ext, state, percent, saved: entry.saved };
    }),
  );
}

/** The list of uploads or of downloads, with the controls for all of them. */
@Component({
  selector: 'app-cloud-right-upload',
  imports: [ButtonComponent, RovingListDirective, TransferRowComponent, TranslatePipe],
  templateUrl: './cloud-right-upload.component.html',
  styles: `
    :host {
      flex: 1;
      display: flex;
      flex-direction: column;
      min-height: 0;
    }

    .list,
    .empty {
      flex: 1;
      min-height: 0;
      overflow: hidden auto;
      scrollbar-width: thin;
      outline-offset: -2px;
    }

    .empty {
      padding: var(--space-10) var(--space-4);
      color: var(--text-faint);
      text-align: center;
    }

    footer {
      display: flex;
      flex-wrap: wrap;
      justify-content: space-evenly;
      padding: var(--space-1);
      border-block-start: 1px solid var(--line);
    }

    footer:empty {
      display: none;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [SyncUploads],
})
export class CloudRightUploadComponent {
  readonly activeSidebarType = input.required<ActiveSidebarTypeEnum | null>();
  private readonly queue = inject(ResumableFileUploadService);
  private readonly sync = inject(SyncUploads);
  private readonly saves = inject(DownloadService);

  protected readonly showsUploads = computed(
    () => this.activeSidebarType() === ActiveSidebarTypeEnum.CloudUpload,
  );
  /**
   * requireSync makes toSignal throw unless the list emits on subscription, which spares the
   * signal an undefined start value.
   */
  private readonly queued = toSignal(this.queue.$uploadList.pipe(map((list) => list.map(uploadRow))), {
    requireSync: true,
  });
  protected readonly files = computed(() => [...this.queued(), ...this.sync.list().map(syncRow)]);
  private readonly uploading = computed(() => this.files().filter(({ state }) => state === Uploading));
  protected readonly isUploading = computed(() => this.uploading().length > 0);
  /**
   * Failed uploads count as unfinished too.
   */
  protected readonly hasUnfinished = computed(() => this.files().some(({ state }) => state !== Finished));
  /**
   * Failed rows are left out, so resumeAll does not retry them.
   */
  protected readonly resumable = computed(() =>
    this.files().filter(({ state }) => state === Waiting || state === Paused),
  );
  protected readonly activeZipDownloads = toSignal(this.saves.activeZipDownloads, { requireSync: true });
  /**
   * The two streams only signal that something changed. The entries are read from both maps each
   * time, zip downloads first. An empty list needs its own value, because combineLatest of nothing
   * completes without emitting and the last rows would stay on screen.
   */
  protected readonly downloads = toSignal(
    merge(this.saves.activeZipDownloads, this.saves.activeSingleFileDownloads).pipe(
      map(() => [...this.saves.zipDownloads.values(), ...this.saves.singleFileDownload.values()]),
      switchMap((entries) => (entries.length ? combineLatest(entries.map(downloadRow$)) : of([]))),
    ),
    { requireSync: true },
  );

  /**
   * A sync id is a file path and a queue id is a resume identifier, so neither source could make
   * use of the other's.
   */
  protected pauseUpload({ id, isSyncFile }: UploadRow): void {
    if (isSyncFile) this.sync.pause(id);
    else this.queue.pauseUpload(id);
  }

  protected resumeUpload({ id, isSyncFile }: UploadRow): void {
    if (isSyncFile) this.sync.resume(id);
    else this.queue.resumeUpload(id);
  }

  protected cancelUpload({ id, isSyncFile }: UploadRow): void {
    if (isSyncFile) this.sync.cancel(id);
    else this.queue.cancelUpload(id);
  }

  protected pauseAll(): void {
    this.queue.pauseAll();
    this.sync.controlWaiting('pause');
    // The call above reaches only sync files that wait unlisted. Those already running have to be
    // paused one by one, by path.
    for (const { id, isSyncFile } of this.uploading()) if (isSyncFile) this.sync.pause(id);
  }

  protected resumeAll(): void {
    this.sync.controlWaiting('resume');
    // Walks the rows as they were when the loop began, so resumed uploads that change state on the
    // way do not disturb it.
    for (const { id, isSyncFile } of this.resumable()) {
      if (isSyncFile) this.sync.resume(id);
      else this.queue.resumeUpload(id);
    }
  }

  /** Cancels what is listed. The uploads that wait in synced folders are listed next, paused. */
  protected cancelAll(): void {
    // Comes first, so that waiting sync files are held back before cancelling the running ones
    // makes room for them.
    this.sync.controlWaiting('pause');
    this.queue.cancelAll();
    // Each cancel replaces the sync list with a new array rather than altering it, so this loop
    // still visits every entry of the one it started with.
    for (const { filePath } of this.sync.list()) this.sync.cancel(filePath);
  }

  /**
   * Only sets the status. Whatever runs the download has to watch this subject and stop.
   */
  protected cancelDownload({ status$ }: DownloadEntry): void {
    status$.next(DownloadStatusEnum.Canceled);
  }

  protected cancelAllZipDownload(): void {
    // Iterates over a copy, so entries may leave the map while they are being cancelled. Failed
    // ones keep their error status.
    for (const entry of [...this.saves.zipDownloads.values()])
      if (entry.status$.value !== DownloadStatusEnum.Error) this.cancelDownload(entry);
  }
}
