/*
 * Exports the logs as one file and either saves it locally or hands it to the upload service. Both
 * buttons run exportLogs, which holds the modal open while it works, closes it on success and
 * shows an alert on failure. For the cloud, the modal's part ends once the upload has been started
 * and the navigation to the file storage requested.
 */
import { ChangeDetectionStrategy, Component, inject, Injector, output, signal } from '@angular/core';
import { Router } from '@angular/router';
import { saveAsFile } from '@base/save-file';
import { LoggerService } from '@core/logging/logger.service';
import { ButtonEnum } from '@kit/button/button-styles';
import { ButtonComponent } from '@kit/button/button.component';
import {
  ModalContentComponent,
  ModalFooterComponent,
  ModalHeadComponent,
} from '@kit/modal/modal-slots.component';
import { ModalComponent } from '@kit/modal/modal.component';
import { AlertComponent } from '@kit/panels/alert.component';
import { TranslatePipe } from '@ngx-translate/core';

/** Saves the logs on this machine or in the user's file storage. */
@Component({
  selector: 'app-export-logs-modal',
  imports: [
    AlertComponent,
    ButtonComponent,
    ModalComponent,
    ModalContentComponent,
    ModalFooterComponent,
    ModalHeadComponent,
    TranslatePipe,
  ],
  template: `
    <app-modal [width]="500" [allowClose]="!exportingLog()" (close)="closed.emit()">
      <app-modal-head>{{ 'dashboard.settings.legalNotice.exportLogs.title' | translate }}</app-modal-head>
      <app-modal-content>
        <p>{{ 'dashboard.settings.legalNotice.exportLogs.desc' | translate }}</p>
        @if (hasFailed()) {
          <app-alert type="danger">{{
            'dashboard.settings.legalNotice.exportLogs.failed' | translate
          }}</app-alert>
        }
      </app-modal-content>
      <app-modal-footer>
        <app-button
          type="button"
          text="dashboard.settings.legalNotice.exportLogs.cloud"
          [buttonType]="looks.TextButton"
          [disabled]="exportingLog()"
          [loading]="exportingLog()"
          (clicked)="exportLogs('cloud')"
        />
        @if (!exportingLog()) {
          <app-button
            type="button"
            text="dashboard.settings.legalNotice.exportLogs.local"
            [buttonType]="looks.TextButton"
            (clicked)="exportLogs('local')"
          />
        }
      </app-modal-footer>
    </app-modal>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ExportLogsModalComponent {
  readonly closed = output<void>();
  private readonly logger = inject(LoggerService);
  /**
   * Used instead of a direct inject because the upload service's class is known only after its
   * module has been imported.
   */
  private readonly injector = inject(Injector);
  private readonly router = inject(Router);

  protected readonly looks = ButtonEnum;
  /**
   * While true, the modal can't be closed, the cloud button shows the progress and the local one
   * is gone.
   */
  protected readonly exportingLog = signal(false);
  protected readonly hasFailed = signal(false);

  protected async exportLogs(target: 'local' | 'cloud'): Promise<void> {
    // Keeps a second click from starting another export before the buttons have been updated.
    if (this.exportingLog()) return;
    this.exportingLog.set(true);
    // Removes the alert of an earlier attempt, so that it does not stand beside a running one.
    this.hasFailed.set(false);
    try {
      const file = await this.logger.exportAsFile();
      if (target === 'local') saveAsFile(file, file.name);
      else await this.upload(file);
      // Reached only if nothing above has thrown; after a failure the modal stays open for another
      // try.
      this.closed.emit();
    } catch (error) {
      console.error('[ERROR] An error occured while saving logs as file', error);
      this.hasFailed.set(true);
    }
    // Runs after success and failure alike, since the catch block does not throw again.
    this.exportingLog.set(false);
  }

  /** The file storage shows the progress, and any failure. */
  private async upload(file: File): Promise<void> {
    // The upload code is loaded only when needed. A failed import rejects, and exportLogs, which
    // awaits this method, shows the alert.
    const { ResumableFileUploadService } = await import('@files/entries/uploads');
    // Not awaited, so the modal does not stay open for the length of the upload.
    void this.injector.get(ResumableFileUploadService).addFiles([file], 0);
    void this.router.navigateByUrl('/cloud');
  }
}
