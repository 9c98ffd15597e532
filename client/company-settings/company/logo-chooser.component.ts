import { ChangeDetectionStrategy, Component, input, output, signal } from '@angular/core';
import type { Company } from '@core/models/company/company';
import { CompanyLogoComponent } from '@kit/avatar/company-logo.component';
import { ButtonEnum } from '@kit/button/button-styles';
import { ButtonComponent } from '@kit/button/button.component';
import { ImagePickerComponent } from '@kit/file-input/image-picker.component';
import { TranslatePipe } from '@ngx-translate/core';

/** Shows a logo and lets a new one be chosen and cropped. */
@Component({
  selector: 'app-logo-chooser',
  imports: [ButtonComponent, CompanyLogoComponent, ImagePickerComponent, TranslatePipe],
  template: `
    @let label = 'dashboard.companySettings.company.logo.change' | translate;
    <button
      type="button"
      [title]="label"
      [attr.aria-label]="label"
      [disabled]="disabled()"
      (click)="chooser.click()"
    >
      <app-company-logo [model]="company()" [sizePx]="80" />
    </button>
    <app-button
      text="dashboard.companySettings.company.logo.reset"
      [buttonType]="look"
      [disabled]="disabled()"
      (clicked)="chosen.emit(false)"
    />
    <input
      #chooser
      hidden
      type="file"
      accept="image/png,image/x-png,image/jpeg"
      (change)="choice.set(chooser.value ? $event : null)"
    />
    @if (choice(); as event) {
      @defer (on immediate) {
        <app-image-picker
          [imageChangedEvent]="event"
          (onImageCropped)="chosen.emit($event)"
          (close)="choice.set(null); chooser.value = ''"
        />
      }
    }
  `,
  styles: `
    :host {
      display: flex;
      align-items: center;
      gap: var(--space-4);
    }

    button {
      padding: 0;
      border: 0;
      border-radius: var(--radius-l);
      background: none;
    }

    button:enabled {
      cursor: pointer;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class LogoChooserComponent {
  readonly company = input.required<Company>();
  readonly disabled = input(false);
  /** A picture as a data address, or false for the usual logo. */
  readonly chosen = output<string | false>();

  protected readonly look = ButtonEnum.TextButton;
  protected readonly choice = signal<Event | null>(null);
}
