/*
 * Offers the logo itself as a button that opens the image chooser, and a second button that asks
 * for a reset. It changes nothing on its own: a new picture goes to the function given as `store`,
 * while a reset is only emitted. The logo shown is the parent's, so it changes when the parent
 * passes a new `company`.
 */
import { ChangeDetectionStrategy, Component, input, output } from '@angular/core';
import type { Company } from '@core/models/company/company';
import { CompanyLogoComponent } from '@kit/avatar/company-logo.component';
import { ButtonComponent } from '@kit/button/button.component';
import { ImageChooserComponent } from '@kit/file-input/image-chooser.component';
import type { StorePicture } from '@kit/file-input/image-picker.component';
import { TranslatePipe } from '@ngx-translate/core';

/** Shows a logo and lets a new one be chosen and cropped. */
@Component({
  selector: 'app-logo-chooser',
  imports: [ButtonComponent, CompanyLogoComponent, ImageChooserComponent, TranslatePipe],
  template: `
    @let label = 'dashboard.companySettings.company.logo.change' | translate;
    <button
      type="button"
      [title]="label"
      [attr.aria-label]="label"
      [disabled]="disabled()"
      (click)="chooser.open()"
    >
      <app-company-logo [model]="company()" [sizePx]="80" />
    </button>
    <app-button
      text="dashboard.companySettings.company.logo.reset"
      buttonType="textButton"
      [disabled]="disabled()"
      (clicked)="reset.emit()"
    />
    <app-image-chooser #chooser accept="image/png,image/x-png,image/jpeg" [store]="store()" />
  `,
  styles: `
    :host {
      display: flex;
      align-items: center;
      gap: var(--space-4);
    }

    button {
      border-radius: var(--radius-l);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class LogoChooserComponent {
  readonly company = input.required<Company>();
  /**
   * Blocks both buttons, for instance while the parent is still storing an earlier change.
   */
  readonly disabled = input(false);
  /**
   * A function rather than an output, because the chooser needs its result, which an event can't
   * give back.
   */
  readonly store = input.required<StorePicture>();
  /** The user wants the default logo back. */
  readonly reset = output<void>();
}
