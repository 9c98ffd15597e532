import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { maxParallelUploads, UploadFileStateEnum } from '@core/models/files/upload-chunk';
import { ActiveSidebarTypeEnum } from '@core/store/active-sidebar';
import { ButtonEnum } from '@kit/button/button-styles';
import { ButtonComponent } from '@kit/button/button.component';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { TranslatePipe } from '@ngx-translate/core';
import { combineLatest, map, merge, type Observable, of, switchMap } from 'rxjs';
import { DownloadService } from '../download/download.service';
import { type DownloadEntry, DownloadStatusEnum } from '../download/save-list';
import type { ResumableFileUpload } from '../upload/resumable-file-upload';
import { ResumableFileUploadService } from '../upload/resumable-file-upload.service';
import { type Transfer, TransferRowComponent } from './transfer-row.component';

const { Error: Failed, Finished, Paused, Uploading, Waiting } = UploadFileStateEnum;

function uploadRow(upload: ResumableFileUpload): Transfer & { id: string } {
  const {
    resumeIdentifier: id,
    name,
    ext,
    uploadState: state,
    uploadProgress,
    size,
    uploadSpeed: speed,
  } = upload;
  return { id, name, ext, state, percent: Math.floor(uploadProgress * 100), upload: { size, speed } };
}

function downloadRow$(entry: DownloadEntry): Observable<Transfer & { entry: DownloadEntry }> {
  return combineLatest([entry.progress$, entry.status$]).pipe(
    map(([percent, status]) => {
      const state = status === DownloadStatusEnum.Error ? Failed : percent === 100 ? Finished : Uploading;
      return { entry, name: entry.name, ext: entry.ext, state, percent };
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
})
export class CloudRightUploadComponent {
  readonly activeSidebarType = input.required<ActiveSidebarTypeEnum | null>();
  protected readonly queue = inject(ResumableFileUploadService);
  private readonly saves = inject(DownloadService);

  protected readonly look = ButtonEnum.TextButton;
  protected readonly showsUploads = computed(
    () => this.activeSidebarType() === ActiveSidebarTypeEnum.CloudUpload,
  );
  protected readonly files = toSignal(this.queue.$uploadList.pipe(map((list) => list.map(uploadRow))), {
    requireSync: true,
  });
  protected readonly isUploading = computed(() => this.files().some(({ state }) => state === Uploading));
  protected readonly hasUnfinished = computed(() => this.files().some(({ state }) => state !== Finished));
  protected readonly resumable = computed(() =>
    this.files().filter(({ state }) => state === Waiting || state === Paused),
  );
  protected readonly activeZipDownloads = toSignal(this.saves.activeZipDownloads, { requireSync: true });
  protected readonly downloads = toSignal(
    merge(this.saves.activeZipDownloads, this.saves.activeSingleFileDownloads).pipe(
      map(() => [...this.saves.zipDownloads.values(), ...this.saves.singleFileDownload.values()]),
      switchMap((entries) => (entries.length ? combineLatest(entries.map(downloadRow$)) : of([]))),
    ),
    { requireSync: true },
  );

  /** Paused uploads must be among the first: waiting ones start by themselves. */
  protected resumeAll(): void {
    const pausedFirst = this.resumable().toSorted(
      (a, b) => Number(b.state === Paused) - Number(a.state === Paused),
    );
    for (const { id } of pausedFirst.slice(0, maxParallelUploads)) this.queue.resumeUpload(id);
  }

  protected cancelDownload({ status$ }: DownloadEntry): void {
    status$.next(DownloadStatusEnum.Canceled);
  }

  protected cancelAllZipDownload(): void {
    for (const entry of [...this.saves.zipDownloads.values()])
      if (entry.status$.value !== DownloadStatusEnum.Error) this.cancelDownload(entry);
  }
}
