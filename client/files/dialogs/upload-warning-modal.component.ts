/*
 * Shows a translated reason and, below it, the names of the files concerned. It holds no state:
 * closing the modal and pressing Enter both emit `closed`, and the parent then removes it.
 */
import { ChangeDetectionStrategy, Component, input, output } from '@angular/core';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { ItemNamesComponent } from './item-names.component';

/** Says why files were not uploaded. */
@Component({
  selector: 'app-upload-warning-modal',
  imports: [DIALOG_PARTS, ItemNamesComponent],
  template: `
    <app-modal [width]="500" (close)="closed.emit()" (enter)="closed.emit()">
      <app-modal-head>{{ 'dashboard.cloud.maxFiles.title' | translate }}</app-modal-head>
      <app-modal-content>
        <p>{{ text() | translate }}</p>
        @if (files().length) {
          <app-item-names [items]="files()" />
        }
      </app-modal-content>
    </app-modal>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UploadWarningModalComponent {
  /** Translation key. */
  readonly text = input.required<string>();
  /**
   * May stay empty when the reason concerns no particular file; the list is then left out.
   */
  readonly files = input<readonly File[]>([]);
  readonly closed = output<void>();
}
