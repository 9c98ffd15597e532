/*
 * Draws one empty element and puts the class `has-overlay` on the host while `overlayEnabled` is
 * true.
 */
import { ChangeDetectionStrategy, Component, input } from '@angular/core';

@Component({
  selector: 'app-spinner',
  template: '<span></span>',
  styleUrl: './spinner.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[class.has-overlay]': 'overlayEnabled()' },
})
export class SpinnerComponent {
  /** Covers the positioned parent. */
  readonly overlayEnabled = input(false);
}
