import { computed, inject, Injectable, signal } from '@angular/core';
import { askToStay } from '@base/leave-page';
import { ActiveSidebarTypeEnum } from '@core/store/active-sidebar';
import { RightSidebarService } from '@kit/layout/right-sidebar.service';

const PANEL_DELAY_MS = 1000;

/** What the frame shows of transfers. The upload and download services report here, so it need not load their code. */
@Injectable({ providedIn: 'root' })
export class TransferActivityService {
  private readonly sidebar = inject(RightSidebarService);

  readonly isUploading = signal(false);
  /** Some uploads run, wait or are paused. They end with the page. */
  readonly hasUnfinishedUploads = signal(false);
  /** Also those that the server refused, which wait in the panel to be tried again. */
  readonly hasOpenUploads = signal(false);
  readonly singleFileDownloads = signal(0);
  readonly zipDownloads = signal(0);
  /** The fraction for the bar along the top of the window. */
  readonly downloadProgress = signal(0);
  readonly isDownloading = computed(() => this.singleFileDownloads() + this.zipDownloads() > 0);

  constructor() {
    addEventListener('beforeunload', (event) => this.askBeforeLeaving(event));
  }

  /** Opens the panel if the user stays: otherwise the timer ends with the page. */
  private askBeforeLeaving(event: BeforeUnloadEvent): void {
    const isZipping = this.zipDownloads() > 0;
    if (!isZipping && !this.hasUnfinishedUploads()) return;
    askToStay(event, isZipping ? 'Download is active. Still want to leave?' : undefined);
    const { CloudDownload, CloudUpload } = ActiveSidebarTypeEnum;
    setTimeout(() => this.sidebar.open(isZipping ? CloudDownload : CloudUpload), PANEL_DELAY_MS);
  }
}
