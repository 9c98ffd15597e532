import { ChangeDetectionStrategy, Component, input } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

/** A titled row of `app-selection-item` cards. Whether they exclude each other, the host decides. */
@Component({
  selector: 'app-selection',
  imports: [TranslatePipe],
  template: `
    @if (title()) {
      <h3>{{ title() | translate }}</h3>
    }
    @if (description()) {
      <p>{{ description() | translate }}</p>
    }
    <div role="group" [attr.aria-label]="(title() | translate) || null">
      <ng-content select="app-selection-item" />
    </div>
    <ng-content />
  `,
  styles: `
    :host {
      display: block;
    }

    h3 {
      color: var(--text);
      font: var(--type-heading);
    }

    p {
      color: var(--text-soft);
    }

    div {
      display: flex;
      flex-wrap: wrap;
      justify-content: center;
      gap: var(--space-5);
      margin-block: var(--space-4);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  // The browser would show the title's key as a tooltip.
  host: { '[style.width]': 'width()', '[attr.title]': 'null' },
})
export class SelectionComponent {
  /** A CSS width. */
  readonly width = input('100%');
  readonly title = input('');
  readonly description = input('');
}
