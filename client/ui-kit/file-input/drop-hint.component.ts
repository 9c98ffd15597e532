import { ChangeDetectionStrategy, Component, input } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { IconComponent } from '../icon/icon.component';

/** Covers its positioned parent while files are dragged over it. */
@Component({
  selector: 'app-drop-hint',
  imports: [IconComponent, TranslatePipe],
  template: `
    <app-icon icon="uploadCloud" />
    <p>{{ text() | translate }}</p>
  `,
  styles: `
    :host {
      position: absolute;
      inset: 0;
      z-index: var(--layer-panel);
      display: grid;
      place-content: center;
      justify-items: center;
      gap: var(--space-4);
      padding: var(--space-4);
      border: 2px dashed var(--line-control);
      border-radius: var(--radius-l);
      background: var(--sunken);
      font: var(--type-title);
      text-align: center;
      pointer-events: none;
    }

    app-icon {
      width: 80px;
      height: 80px;
      padding: 20px;
      border-radius: 22px;
      background: var(--action);
      color: var(--on-action);
      --icon-ink: currentColor;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class DropHintComponent {
  /** Translation key. */
  readonly text = input.required<string>();
}
