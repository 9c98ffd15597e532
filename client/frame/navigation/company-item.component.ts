/*
 * Draws one row with logo, name and checkbox from its two inputs. It has no output: whoever places
 * the row handles the click on it. The checkbox is inert, so it shows the state but takes neither
 * focus nor clicks of its own.
 */
import { ChangeDetectionStrategy, Component, input } from '@angular/core';
import type { Company } from '@core/models/company/company';
import { CheckboxComponent } from '@kit/controls/checkbox.component';
import { CompanyLogoComponent } from '@kit/avatar/company-logo.component';

/** One organisation to switch to. */
@Component({
  selector: 'app-company-item',
  imports: [CheckboxComponent, CompanyLogoComponent],
  template: `
    <app-company-logo [model]="model()" [hasNews]="model().unreadMessages > 0" />
    <bdi class="cut">{{ model().name }}</bdi>
    <app-checkbox inert [isSelected]="active()" />
  `,
  styles: `
    :host {
      --under: var(--raised);
      display: flex;
      align-items: center;
      gap: 10px;
      min-height: 44px;
      padding-inline: var(--space-2);
      border-radius: var(--radius-m);
      cursor: pointer;
    }

    :host(:hover) {
      background: var(--hover);
    }

    :host(.active) {
      background: var(--chosen);
    }

    bdi {
      flex: 1;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[class.active]': 'active()' },
})
export class CompanyItemComponent {
  readonly model = input.required<Company>();
  /**
   * Sets the checkbox and the row's background together, so the parent alone decides which row is
   * chosen.
   */
  readonly active = input(false);
}
