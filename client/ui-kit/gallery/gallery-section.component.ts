/*
 * Draws a titled sheet around whatever is placed between its tags, wrapping the content into rows.
 */
import { ChangeDetectionStrategy, Component, input } from '@angular/core';

@Component({
  selector: 'app-gallery-section',
  template: '<h2>{{ name() }}</h2><div class="content"><ng-content /></div>',
  styles: `
    :host {
      display: block;
      min-width: 0;
      padding: var(--space-4);
      border-radius: var(--radius-xl);
      background: var(--sheet);
      box-shadow: var(--shadow-1);
      --under: var(--sheet);
    }

    h2 {
      margin-block-end: var(--space-3);
      color: var(--text-faint);
      font: var(--type-note);
      font-weight: 600;
    }

    .content {
      display: flex;
      flex-wrap: wrap;
      align-items: center;
      gap: var(--space-3);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class GallerySectionComponent {
  /**
   * Shown as it is, without translation. When it is left out, the heading stays in place but
   * empty.
   */
  readonly name = input('');
}
