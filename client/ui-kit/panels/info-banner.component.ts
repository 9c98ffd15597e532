/*
 * Shows an info icon beside a text that the host passes in ready to read; nothing here translates
 * it or reacts to the user.
 */
import { ChangeDetectionStrategy, Component, input } from '@angular/core';

import { IconComponent } from '../icon/icon.component';

/** A quiet remark; its text is already translated. */
@Component({
  selector: 'app-info-banner',
  imports: [IconComponent],
  template: '<app-icon icon="info" [filled]="true" /><span>{{ text() }}</span>',
  styles: `
    :host {
      display: flex;
      gap: 10px;
      padding: var(--space-3);
      border-radius: var(--radius-l);
      background: var(--sunken);
      color: var(--text-soft);
      font: var(--type-note);
    }

    app-icon {
      width: 18px;
      height: 18px;
      color: var(--text);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class InfoBannerComponent {
  /**
   * Required, so a template that leaves it out does not compile.
   */
  readonly text = input.required<string>();
}
