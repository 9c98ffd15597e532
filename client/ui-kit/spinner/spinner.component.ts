import { ChangeDetectionStrategy, Component, input } from '@angular/core';

@Component({
  selector: 'app-spinner',
  template: '<span></span>',
  styleUrl: './spinner.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[class.has-overlay]': 'overlayEnabled()' },
})
export class SpinnerComponent {
  readonly overlayEnabled = input(false);
}
