import { ChangeDetectionStrategy, Component, computed, inject, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { AccountService } from '@api/account/account.service';
import { RSAKeyModel } from '@core/models/keys/rsa-key';
import { ApiError, NO_ANSWER } from '@core/request/api-error';
import { SecurityService } from '@crypto/security.service';
import { ButtonComponent } from '@kit/button/button.component';
import { EnterNewPasswordComponent } from '@kit/controls/enter-new-password.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { PasswordFormComponent } from '@kit/controls/password-form.component';
import { FormCare } from '@kit/modal/form-care';
import { CardComponent } from '@kit/panels/card.component';
import { InfoBannerComponent } from '@kit/panels/info-banner.component';
import { SettingNoticeComponent } from '@kit/settings/setting-notice.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { OwnAccountService } from '../own-account.service';
import { openStoredKey } from '../encryption/open-stored-key';

const TEXTS = 'dashboard.settings.password.';

/** Changes the account password, which must not be the one that opens the user's keys. */
@Component({
  selector: 'app-password-settings',
  imports: [
    ButtonComponent,
    CardComponent,
    EnterNewPasswordComponent,
    FormsModule,
    InfoBannerComponent,
    LabelInputComponent,
    PasswordFormComponent,
    SettingNoticeComponent,
    SettingsPageComponent,
    TranslatePipe,
  ],
  template: `
    <app-settings-page title="dashboard.settings.password.title" icon="password">
      <app-card>
        <div class="stack">
          @if (own.user().ldapLogin) {
            <app-info-banner [text]="'dashboard.settings.password.deactivated.ldap' | translate" />
          } @else if (cantChangePassword()) {
            <app-info-banner [text]="'dashboard.settings.password.deactivated' | translate" />
          } @else {
            <p>{{ 'dashboard.settings.password.description' | translate }}</p>
          }
          <app-password-form>
            <app-label-input
              type="password"
              autocomplete="current-password"
              [label]="'dashboard.settings.password.label3' | translate"
              [valid]="failure() !== 'wrongPassword'"
              [disabled]="cantChangePassword()"
              [(ngModel)]="passUser"
              (enter)="changePassword()"
            />
            <app-enter-new-password
              passwordMatchesString="dashboard.settings.password.passwordMatches"
              [label]="'dashboard.settings.password.label' | translate"
              [repeatLabel]="'dashboard.settings.password.label2' | translate"
              [placeholder]="'dashboard.settings.password.placeholder' | translate"
              [repeatPlaceholder]="'dashboard.settings.password.placeholder2' | translate"
              [passwordRestrictions]="own.passwordRestrictions()"
              [disabled]="cantChangePassword()"
              [errorText]="errorText()"
              [(password)]="newPassword"
              [(reset)]="reset"
              (passwordValidated)="passwordValid.set($event)"
              (submit)="changePassword()"
            />
          </app-password-form>
          <app-setting-notice
            successText="dashboard.settings.password.success"
            [success]="passwordWebSuccess() || null"
          />
          <app-button
            text="dashboard.settings.password.saveButton"
            buttonType="containedButton"
            [disabled]="!canSubmit()"
            [loading]="isSaving()"
            (clicked)="changePassword()"
          />
        </div>
      </app-card>
    </app-settings-page>
  `,
  styleUrl: '../controls.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class PasswordSettingsComponent {
  protected readonly own = inject(OwnAccountService);
  private readonly account = inject(AccountService);
  private readonly security = inject(SecurityService);

  protected readonly passUser = signal('');
  protected readonly newPassword = signal<string | null>('');
  protected readonly passwordValid = signal(false);
  protected readonly reset = signal<boolean | null>(false);
  protected readonly isSaving = signal(false);
  protected readonly passwordWebSuccess = signal(false);
  protected readonly failure = signal<
    'wrongPassword' | 'locked' | 'failed' | 'samePass' | 'unanswered' | null
  >(null);
  protected readonly errorText = computed(() => {
    const failure = this.failure();
    return failure === 'unanswered' ? NO_ANSWER : failure && `${TEXTS}${failure}`;
  });
  protected readonly cantChangePassword = computed(
    () => this.own.user().ldapLogin || !this.own.user().settings?.may_change_password,
  );
  protected readonly canSubmit = computed(
    () => !this.cantChangePassword() && this.passwordValid() && !!this.passUser(),
  );

  constructor() {
    inject(FormCare).askWhile(() => this.canSubmit() && !this.isSaving());
  }

  protected async changePassword(): Promise<void> {
    if (!this.canSubmit() || this.isSaving()) return;
    const [current, wanted] = [this.passUser(), this.newPassword() ?? ''];
    this.isSaving.set(true);
    this.failure.set(null);
    this.passwordWebSuccess.set(false);
    if (await this.opensPrivateKey(wanted)) this.failure.set('samePass');
    else this.show(await firstValueFrom(this.account.changePassword(wanted, current)));
    this.isSaving.set(false);
    // What was typed meanwhile stays.
    if (!this.passwordWebSuccess()) return;
    if (this.passUser() === current) this.passUser.set('');
    if (this.newPassword() === wanted) this.reset.set(true);
  }

  private show(answer: true | ApiError): void {
    if (answer === true) this.passwordWebSuccess.set(true);
    else if (answer.isUnanswered) this.failure.set('unanswered');
    else if (answer.shortMessage === 'account_locked') this.failure.set('locked');
    else this.failure.set(answer.shortMessage === 'old_password_incorrect' ? 'wrongPassword' : 'failed');
  }

  private async opensPrivateKey(password: string): Promise<boolean> {
    const stored = await firstValueFrom(this.security.getPrivateKey('encryption', 'pem'));
    return stored instanceof RSAKeyModel && !!(await openStoredKey(stored, password));
  }
}
