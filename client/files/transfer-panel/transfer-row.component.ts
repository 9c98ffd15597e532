/*
 * Draws one upload or download as a list row and turns the user's presses into events or calls to
 * a service. The host passes in a `Transfer`, and the template picks the status text and the
 * controls from it. Pausing, resuming and cancelling are only reported through outputs, so the row
 * looks different once the host passes a new `Transfer`. Opening a saved file or showing its
 * folder goes straight to `SavedFilesService`.
 */
import { ChangeDetectionStrategy, Component, inject, input, output } from '@angular/core';
import type { SavedFile } from '@base/shell-bridge';
import { SavedFilesService } from '@core/services/saved-files.service';
import { typeRefs } from '@core/models/files/file-types';
import { UploadFileStateEnum } from '@core/models/files/upload-chunk';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { IconComponent } from '@kit/icon/icon.component';
import { TypeRefIconComponent } from '@kit/media/type-ref-icon.component';
import { ConvertSizePipe } from '@kit/text/convert-size.pipe';
import { TranslatePipe } from '@ngx-translate/core';

/** An upload or a download at one moment. Downloads use the states of uploads. */
export interface Transfer {
  name: string;
  /**
   * Lowercased for the icon lookup, so "PNG" and "png" find the same entry.
   */
  ext: string;
  /**
   * Also becomes the CSS class of the host element, so the stylesheet depends on the enum's
   * values.
   */
  state: UploadFileStateEnum;
  /**
   * On a scale of 0 to 100 and not clamped here: 40 gives a bar 40% wide, and "40 %" as text for a
   * running download.
   */
  percent: number;
  /** Only uploads have these, in bytes and bytes per second, and only they can be paused. */
  upload?: { size: number; speed: number; isFileLost?: boolean };
  /** What the desktop program has saved, and can open. */
  saved?: SavedFile;
}

/**
 * The order of the template's branches matters. `saved` wins over the state, so such a row has
 * neither tick, bar nor cancel button. An unfinished upload can be paused while it runs and
 * resumed when paused or failed, but not while it waits or after its file was lost; then only
 * cancelling remains.
 */
@Component({
  selector: 'app-transfer-row',
  imports: [ConvertSizePipe, IconButtonComponent, IconComponent, TranslatePipe, TypeRefIconComponent],
  template: `
    @let row = transfer();
    @let isRunning = row.state === 'uploading';
    @let isLost = row.state === 'error' && row.upload?.isFileLost;
    <app-type-ref-icon width="30px" height="30px" [typeRef]="typeRefs[row.ext.toLowerCase()]" />
    <div class="lines">
      <span class="name cut" dir="auto" [title]="row.name">{{ row.name }}</span>
      <small>
        @if (row.state === 'error') {
          <app-icon icon="error" />
        }
        @if (isLost) {
          <span class="state">{{ 'dashboard.cloud.fileChanged' | translate }}</span>
        } @else if (stateTexts[row.state]; as text) {
          <span class="state">{{ text | translate }}</span>
        } @else if (row.upload) {
          <bdi>{{ row.upload.speed / 1024 | convertSize: 2 }}/s</bdi>
        } @else {
          <bdi>{{ row.percent }} %</bdi>
        }
        @if (row.upload) {
          · <bdi>{{ row.upload.size / 1024 | convertSize }}</bdi>
        }
      </small>
    </div>
    @if (row.saved; as file) {
      <div class="actions">
        @if (file.isOpenable) {
          <app-icon-button hoverText="shared.savedFiles.open" icon="open" (clicked)="files.open(file)" />
        }
        <app-icon-button
          hoverText="shared.savedFiles.show"
          icon="cloudFolder"
          (clicked)="files.showInFolder(file)"
        />
      </div>
    } @else if (row.state === 'finished') {
      <app-icon class="tick" icon="check" />
    } @else {
      <div class="actions">
        @if (row.upload && row.state !== 'waiting' && !isLost) {
          <app-icon-button
            [hoverText]="isRunning ? 'dashboard.cloud.pause' : 'dashboard.cloud.resume'"
            [icon]="isRunning ? 'pause' : 'play'"
            (clicked)="isRunning ? paused.emit() : resumed.emit()"
          />
        }
        <app-icon-button hoverText="globalError.action.Cancel" icon="close" (clicked)="canceled.emit()" />
      </div>
      <div class="bar" role="progressbar" [attr.aria-label]="row.name" [attr.aria-valuenow]="row.percent">
        <div [style.width.%]="row.percent"></div>
      </div>
    }
  `,
  styleUrl: './transfer-row.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { role: 'listitem', '[class]': 'transfer().state' },
})
export class TransferRowComponent {
  readonly transfer = input.required<Transfer>();
  /**
   * Carries no data, like the two outputs below: the host has to know which transfer it bound to
   * this row.
   */
  readonly paused = output<void>();
  readonly resumed = output<void>();
  readonly canceled = output<void>();
  protected readonly files = inject(SavedFilesService);

  protected readonly typeRefs = typeRefs;
  /**
   * A state without an entry here counts as running and shows figures instead: the speed for an
   * upload, the percentage for a download. A lost file's text takes precedence over the error
   * text.
   */
  protected readonly stateTexts: Partial<Record<UploadFileStateEnum, string>> = {
    [UploadFileStateEnum.Finished]: 'dashboard.cloud.done',
    [UploadFileStateEnum.Waiting]: 'dashboard.cloud.waiting',
    [UploadFileStateEnum.Paused]: 'dashboard.cloud.paused',
    [UploadFileStateEnum.Error]: 'dashboard.cloud.error',
  };
}
