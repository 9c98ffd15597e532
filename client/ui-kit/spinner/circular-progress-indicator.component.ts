import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';

/** A ring that closes with the progress. Its circumference is 100 units, so that the dash is a percentage. */
@Component({
  selector: 'app-circular-progress-indicator',
  template: `
    <svg viewBox="0 0 36 36" aria-hidden="true">
      <path
        d="M18 2.0845a15.9155 15.9155 0 0 1 0 31.831a15.9155 15.9155 0 0 1 0-31.831"
        [attr.stroke-dasharray]="dashes()"
      />
    </svg>
  `,
  styles: `
    :host {
      display: block;
      width: 36px;
      height: 36px;
    }

    path {
      fill: none;
      stroke: var(--success);
      stroke-width: 2;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { role: 'progressbar', '[attr.aria-valuenow]': 'percent()' },
})
export class CircularProgressIndicatorComponent {
  /** A fraction from 0 to 1. */
  readonly progress = input<number | null>(0);

  protected readonly percent = computed(() => Math.round((this.progress() ?? 0) * 100));
  protected readonly dashes = computed(() => `${(this.progress() ?? 0) * 100} 100`);
}
