/*
 * Offers the log as a download and closes the dialog once the file has been passed on for saving.
 * Two signals steer the template: one blocks the button and the closing while an export runs, the
 * other shows an alert after a failure, with the dialog left open for another try.
 */
import { ChangeDetectionStrategy, Component, inject, output, signal } from '@angular/core';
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

/** Saves what support needs to know about a problem that keeps somebody from logging in. */
@Component({
  selector: 'app-log-export-modal',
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
    <app-modal [width]="500" [allowClose]="!exportingLog()" (close)="close.emit()">
      <app-modal-head>{{ 'dashboard.settings.legalNotice.exportLogs.title' | translate }}</app-modal-head>
      <app-modal-content>
        <p>{{ 'dashboard.settings.legalNotice.exportLogs.desc.login' | translate }}</p>
        @if (hasFailed()) {
          <app-alert type="danger">{{
            'dashboard.settings.legalNotice.exportLogs.failed' | translate
          }}</app-alert>
        }
      </app-modal-content>
      <app-modal-footer>
        <app-button
          type="button"
          text="shared.components.fileView.download"
          [buttonType]="looks.TextButton"
          [disabled]="exportingLog()"
          [loading]="exportingLog()"
          (clicked)="exportLogs()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class LogExportModalComponent {
  readonly close = output<void>();
  private readonly logger = inject(LoggerService);

  protected readonly looks = ButtonEnum;
  protected readonly exportingLog = signal(false);
  protected readonly hasFailed = signal(false);

  protected async exportLogs(): Promise<void> {
    // Set before the first await, so the button is already disabled while the file is being put
    // together and a second click starts no parallel export.
    this.exportingLog.set(true);
    // Takes away the alert of an earlier attempt, which would otherwise stand there while the new
    // one runs.
    this.hasFailed.set(false);
    try {
      const file = await this.logger.exportAsFile();
      // An error thrown here ends in the same catch as a rejected export, so the dialog closes
      // only if both steps went through.
      saveAsFile(file, file.name);
      this.close.emit();
    } catch (error) {
      console.error('[ERROR] An error occured while saving logs as file', error);
      this.hasFailed.set(true);
    }
    // Reached after success and failure alike, because the catch does not throw again. Without it
    // a failed export would leave a dialog that can neither be closed nor retried.
    this.exportingLog.set(false);
  }
}
