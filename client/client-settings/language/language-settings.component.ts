/*
 * Offers the available languages as radio buttons and writes the choice to the session. The
 * userLanguage signal starts with the session's value and marks the selected button;
 * changeLanguage() keeps the two in step.
 */
import { ChangeDetectionStrategy, Component, inject, signal } from '@angular/core';
import { Brands } from '@base/brands';
import { Language } from '@core/session/language';
import { TolvarinService } from '@core/session/tolvarin.service';
import { RadioButtonComponent } from '@kit/controls/radio-button.component';
import { CardComponent } from '@kit/panels/card.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { TranslatePipe } from '@ngx-translate/core';

/** The language of this device's texts. */
@Component({
  selector: 'app-language-settings',
  imports: [CardComponent, RadioButtonComponent, SettingsPageComponent, TranslatePipe],
  template: `
    <app-settings-page title="dashboard.settings.language.title" icon="language">
      <app-card description="dashboard.settings.language.description">
        <div role="radiogroup" [attr.aria-label]="'dashboard.settings.language.title' | translate">
          @for (choice of choices; track choice.code) {
            <app-radio-button
              name="userLanguage"
              [text]="choice.name"
              [value]="choice.code"
              [model]="userLanguage()"
              (changeValue)="changeLanguage($event)"
            />
          }
        </div>
      </app-card>
    </app-settings-page>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class LanguageSettingsComponent {
  private readonly session = inject(TolvarinService);

  /**
   * Read from the session once, at creation. The template depends on this signal, so a change has
   * to be written here as well as to the session.
   */
  protected readonly userLanguage = signal(this.session.userLanguage);
  /**
   * Built once per component. Arabic is added only for the Umbrel app type, which thus has three
   * choices where others have two. The names are fixed texts, so users can find their language
   * whatever the current one is.
   */
  protected readonly choices = [
    { code: Language.DE, name: 'Deutsch' },
    { code: Language.EN, name: 'Englisch' },
    ...(this.session.appType === Brands.Umbrel ? [{ code: Language.AR, name: 'العربية' }] : []),
  ];

  protected changeLanguage(code: Language): void {
    // Choosing the current language again does not touch the session.
    if (code === this.userLanguage()) return;
    this.userLanguage.set(code);
    this.session.userLanguage = code;
  }
}
