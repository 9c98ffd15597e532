/*
 * Draws the shared download progress as a bar whose width follows the signal.
 */
import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { TransferActivityService } from './transfer-activity.service';

/** A thin bar along the top of the window while downloads run. */
@Component({
  selector: 'app-global-download-progress',
  template: '',
  styles: `
    :host {
      position: fixed;
      inset-block-start: 0;
      inset-inline-start: 0;
      z-index: 10000;
      height: 2px;
      background: var(--success);
      pointer-events: none;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[style.width.%]': 'progress() * 100' },
})
export class GlobalDownloadProgressComponent {
  /**
   * A fraction, which the host binding turns into a width: 0.25 gives 25 percent. At 0 the bar has
   * no width, so it needs no separate condition to hide it.
   */
  protected readonly progress = inject(TransferActivityService).downloadProgress;
}
