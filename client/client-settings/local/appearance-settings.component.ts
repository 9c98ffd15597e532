/*
 * Offers three appearance modes and leaves the state to the session. A choice goes to
 * changeAppearance(), and the selected button is derived from the session's settings whenever
 * isLightMode emits. The component keeps no copy of its own that could drift away from a change
 * made elsewhere.
 */
import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AppearanceMode, TolvarinService } from '@core/session/tolvarin.service';
import { RadioButtonComponent } from '@kit/controls/radio-button.component';
import { CardComponent } from '@kit/panels/card.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { TranslatePipe } from '@ngx-translate/core';
import { map } from 'rxjs';

/** The theme: light, dark or that of the system. */
@Component({
  selector: 'app-appearance-settings',
  imports: [CardComponent, RadioButtonComponent, SettingsPageComponent, TranslatePipe],
  template: `
    <app-settings-page title="dashboard.settings.appearance.title" icon="grid">
      <app-card title="dashboard.settings.appearance.head">
        <div role="radiogroup" [attr.aria-label]="'dashboard.settings.appearance.head' | translate">
          @for (choice of choices; track choice.value) {
            <app-radio-button
              name="appearance"
              [text]="choice.text"
              [value]="choice.value"
              [model]="appearance()"
              (changeValue)="updateAppearance($event)"
            />
          }
        </div>
      </app-card>
    </app-settings-page>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class AppearanceSettingsComponent {
  /**
   * Must stay above the appearance field, whose initializer already uses the session.
   */
  private readonly session = inject(TolvarinService);

  /**
   * Three modes cannot be told apart by a light-or-dark flag, so the appearance signal takes
   * isLightMode only as a trigger and reads the mode itself from clientUISettings.
   */
  protected readonly choices = [
    { value: AppearanceMode.Default, text: 'dashboard.settings.appearance.radioLightTheme' },
    { value: AppearanceMode.Dark, text: 'dashboard.settings.appearance.radioDarkTheme' },
    { value: AppearanceMode.Auto, text: 'dashboard.settings.appearance.radioAutoTheme' },
  ];
  /** Follows the theme switch of the right sidebar, too. */
  protected readonly appearance = toSignal(
    this.session.isLightMode.pipe(map(() => this.session.clientUISettings.appearance)),
  );

  /**
   * Does not set the signal: the selection moves on with the next value from isLightMode.
   */
  protected updateAppearance(appearance: AppearanceMode): void {
    this.session.changeAppearance(appearance);
  }
}
