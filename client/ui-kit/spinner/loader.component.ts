/*
 * Lays a half-transparent sheet with a spinner over the nearest positioned ancestor. The parent
 * drives it through two inputs: `showBar` decides whether the track is drawn, and `progress` sets
 * the bar's width, which the styles cap at the full track.
 */
import { ChangeDetectionStrategy, Component, input, model, type OnInit } from '@angular/core';

import { SpinnerComponent } from './spinner.component';

/** Covers its positioned parent while something loads, with a bar where the progress is known. */
@Component({
  selector: 'app-loader',
  imports: [SpinnerComponent],
  template: `
    <div class="column" role="status">
      <app-spinner />
      @if (showBar()) {
        <div class="track"><div class="bar" [style.width.%]="progress()"></div></div>
      }
    </div>
  `,
  styles: `
    :host {
      position: absolute;
      inset: 0;
      z-index: var(--layer-loader);
      display: grid;
      place-content: center;
      border-radius: inherit;
      background: color-mix(in srgb, var(--sheet) 72%, transparent);
    }

    .column {
      width: 160px;
      max-width: 100%;
    }

    .track {
      height: 5px;
      margin-block-start: var(--space-2);
      border-radius: var(--radius-full);
      background: var(--chosen);
      overflow: hidden;
    }

    .bar {
      max-width: 100%;
      height: 100%;
      background: var(--success);
      transition: width var(--motion-fast);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class LoaderComponent implements OnInit {
  /**
   * Null and undefined count as false: the spinner then stands alone.
   */
  readonly showBar = input<boolean | null>();
  /** A percentage. */
  readonly progress = model<number | null>();

  ngOnInit(): void {
    // Runs once, after the first inputs are in, so turning `showBar` on later does not reset the
    // bar. Setting a model also notifies a two-way binding, whose value becomes 0 as well.
    if (this.showBar()) this.progress.set(0);
  }
}
