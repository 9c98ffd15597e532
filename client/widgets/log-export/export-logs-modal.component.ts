/*
 * Offers the log as a file, to be saved on this machine or, if the parent passes a `store`
 * function, in the user's file storage. Both buttons lead to the same method and differ only in
 * the save function they hand to it. Success closes the dialog by way of the parent; a failure
 * keeps it open with an alert, so the user can try again. While an export runs, the dialog does
 * not allow closing.
 */
import { ChangeDetectionStrategy, Component, inject, input, output, signal } from '@angular/core';
import { saveAsFile } from '@base/save-file';
import { LoggerService } from '@core/logging/logger.service';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { AlertComponent } from '@kit/panels/alert.component';

/** Saves what support needs to know about a problem. */
@Component({
  selector: 'app-export-logs-modal',
  imports: [AlertComponent, DIALOG_PARTS],
  template: `
    <app-modal [width]="500" [allowClose]="!exportingLog()" (close)="closed.emit()">
      <app-modal-head>{{ 'dashboard.settings.legalNotice.exportLogs.title' | translate }}</app-modal-head>
      <app-modal-content>
        <p>
          {{
            (store()
              ? 'dashboard.settings.legalNotice.exportLogs.desc'
              : 'dashboard.settings.legalNotice.exportLogs.desc.login'
            ) | translate
          }}
        </p>
        @if (hasFailed()) {
          <app-alert type="danger">{{
            'dashboard.settings.legalNotice.exportLogs.failed' | translate
          }}</app-alert>
        }
      </app-modal-content>
      <app-modal-footer>
        @if (store(); as store) {
          <app-button
            type="button"
            text="dashboard.settings.legalNotice.exportLogs.cloud"
            buttonType="textButton"
            [disabled]="exportingLog()"
            [loading]="exportingLog()"
            (clicked)="exportLogs(store)"
          />
        }
        @if (!store() || !exportingLog()) {
          <app-button
            type="button"
            [text]="
              store()
                ? 'dashboard.settings.legalNotice.exportLogs.local'
                : 'shared.components.fileView.download'
            "
            buttonType="textButton"
            [disabled]="exportingLog()"
            [loading]="exportingLog()"
            (clicked)="exportLogs(saveHere)"
          />
        }
      </app-modal-footer>
    </app-modal>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ExportLogsModalComponent {
  /** Puts the file into the user's file storage, which the dialog then offers beside this machine. */
  readonly store = input<(file: File) => void | Promise<void>>();
  readonly closed = output<void>();
  private readonly logger = inject(LoggerService);

  /**
   * Also decides which buttons show: with a `store`, the local one disappears during an export and
   * the other shows the loading state, whichever was clicked.
   */
  protected readonly exportingLog = signal(false);
  protected readonly hasFailed = signal(false);

  /**
   * An arrow function in a field, so the template can pass it as a value. `void` drops the result
   * of `saveAsFile`, so `exportLogs` does not wait on it.
   */
  protected readonly saveHere = (file: File): void => void saveAsFile(file, file.name);

  protected async exportLogs(save: (file: File) => void | Promise<void>): Promise<void> {
    // The flag is set before the first `await`, so a second click finds it set and cannot start
    // another export.
    if (this.exportingLog()) return;
    this.exportingLog.set(true);
    // Removes the alert of an earlier attempt.
    this.hasFailed.set(false);
    try {
      // Covers both making the file and saving it: if either rejects, `closed` is not emitted. A
      // `store` that returns a promise is awaited before the dialog closes.
      await save(await this.logger.exportAsFile());
      this.closed.emit();
    } catch (error) {
      console.error('[ERROR] An error occured while saving logs as file', error);
      this.hasFailed.set(true);
    }
    // Reached after success and failure alike, since the catch block does not throw again.
    this.exportingLog.set(false);
  }
}
