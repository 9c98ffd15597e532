/*
 * Toggles the right sidebar between closed and one of the two transfer tabs, and shows pulsing
 * rings during activity. `RightSidebarService` holds the open sidebar, and `isOpen` is derived
 * from it. An effect remembers the tab last seen, and a click falls back on that when the current
 * transfers don't favour one tab.
 */
import { ChangeDetectionStrategy, Component, computed, effect, inject } from '@angular/core';
import { ActiveSidebarTypeEnum } from '@core/store/active-sidebar';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { RightSidebarService } from '@kit/layout/right-sidebar.service';
import { TransferActivityService } from './transfer-activity.service';

const { CloudDownload, CloudUpload } = ActiveSidebarTypeEnum;

/** Opens the transfers panel, and pulses while something is transferred. */
@Component({
  selector: 'app-transfers-button',
  imports: [IconButtonComponent],
  template: `
    <app-icon-button
      hoverText="dashboard.chats.sidebar.cloudUpload.head"
      balloonPosition="left"
      icon="backup"
      [iconBtnIsSelected]="isOpen()"
      (clicked)="openUploadDownloadSidebar()"
    />
    @if (activity.isUploading() || activity.isDownloading()) {
      <span class="ring"></span><span class="ring"></span><span class="ring"></span>
    }
  `,
  styles: `
    :host {
      position: relative;
      display: flex;
    }

    .ring {
      position: absolute;
      inset: 0;
      border: 2px solid var(--action);
      border-radius: var(--radius-full);
      opacity: 0;
      pointer-events: none;
      animation: pulse 2s ease-out infinite;
    }

    .ring:nth-of-type(2) {
      animation-delay: 0.66s;
    }

    .ring:nth-of-type(3) {
      animation-delay: 1.33s;
    }

    @keyframes pulse {
      from {
        opacity: 0.5;
        scale: 0.6;
      }
    }

    @media (prefers-reduced-motion: reduce) {
      .ring {
        opacity: 0.2;
        animation: none;
      }
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class TransfersButtonComponent {
  protected readonly activity = inject(TransferActivityService);
  private readonly sidebar = inject(RightSidebarService);

  /**
   * The active type may be null when no sidebar is open. The assertion only satisfies the
   * compiler: `includes` then returns false.
   */
  protected readonly isOpen = computed(() =>
    [CloudDownload, CloudUpload].includes(this.sidebar.activeSidebarType()!),
  );
  /**
   * Downloads come first until a transfer tab has been open. Only a click reads this, so it needs
   * no signal.
   */
  private lastTab = CloudDownload;

  constructor() {
    effect(() => {
      // Reads the type as well as `isOpen`, which stays true when the user switches tabs;
      // otherwise the switch would go unnoticed. Other sidebars never overwrite the remembered
      // tab.
      if (this.isOpen()) this.lastTab = this.sidebar.activeSidebarType()!;
    });
  }

  protected openUploadDownloadSidebar(): void {
    if (this.isOpen()) return this.sidebar.setActiveSidebarType(null);
    const hasUploads = this.activity.hasOpenUploads();
    // Equal values mean that both kinds or neither are present, so neither tab is the obvious one
    // and the last is used. With open uploads and no download, true differs from false and the
    // upload tab opens.
    if (hasUploads === this.activity.isDownloading()) this.sidebar.setActiveSidebarType(this.lastTab);
    else this.sidebar.setActiveSidebarType(hasUploads ? CloudUpload : CloudDownload);
  }
}
