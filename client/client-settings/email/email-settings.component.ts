/*
 * Lets the user change the account's email address, resend the verification mail and switch
 * notifications on or off. The address is edited as a draft beside the stored one, and saving
 * sends the draft while the stored address stays in force. The outcome of a save is held in result
 * and errorText, which belong together. The two notification switches are objects that call a
 * setter and learn from its boolean whether the change was accepted.
 */
import { NgTemplateOutlet } from '@angular/common';
import { ChangeDetectionStrategy, Component, computed, inject, linkedSignal, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { AccountService } from '@api/account/account.service';
import { isSameAddress } from '@base/text/email-address';
import { EmailValidationEnum } from '@core/models/company/company';
import { User } from '@core/models/people/user';
import { ServerErrorCode } from '@core/request/server-error-code';
import { selectActiveCompany } from '@core/store/companies';
import { ButtonComponent } from '@kit/button/button.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { FormCare } from '@kit/modal/form-care';
import { CardComponent } from '@kit/panels/card.component';
import { InfoBannerComponent } from '@kit/panels/info-banner.component';
import { SettingNoticeComponent } from '@kit/settings/setting-notice.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { AccountSetting } from '../account-setting';
import { draftOf } from '../draft-of';
import { ServerSetting } from '../server-setting';
import { NO_CONNECTION, OwnAccountService } from '../own-account.service';

const TEXTS = 'dashboard.settings.email.emailAddress.';

/** The account's address, and what is mailed to it. */
@Component({
  selector: 'app-email-settings',
  imports: [
    ButtonComponent,
    CardComponent,
    FormsModule,
    IconButtonComponent,
    InfoBannerComponent,
    LabelInputComponent,
    NgTemplateOutlet,
    SettingNoticeComponent,
    SettingsPageComponent,
    ToggleComponent,
    TranslatePipe,
  ],
  templateUrl: './email-settings.component.html',
  styleUrl: '../controls.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class EmailSettingsComponent {
  private readonly account = inject(AccountService);
  private readonly own = inject(OwnAccountService);

  protected readonly company = inject(Store).selectSignal(selectActiveCompany);
  private readonly storedEmail = computed(() => this.own.user().email);
  protected readonly email = draftOf(this.storedEmail);
  protected readonly isSaving = signal(false);
  /**
   * False while the draft names the stored address, blanks at its ends aside, and while a save is
   * running. It serves as the guard in saveEmailAdress and as the condition for FormCare.
   */
  protected readonly canSave = computed(
    () => !isSameAddress(this.email().trim(), this.storedEmail()) && !this.isSaving(),
  );
  /** Whether the last change was accepted. Cleared when the new address has been confirmed. */
  protected readonly result = linkedSignal<string, boolean | null>({
    source: this.storedEmail,
    // Runs again when the stored address changes and so drops the earlier outcome. Between such
    // changes, saveEmailAdress sets the value itself.
    computation: () => null,
  });
  protected readonly errorText = signal('');
  protected readonly emailValidation = computed(() => this.own.user().settings?.email_validation);
  /**
   * An unconfirmed address does not count as unverified when email validation is deactivated.
   */
  protected readonly isUnverified = computed(
    () => !this.own.user().emailValidated && this.emailValidation() !== EmailValidationEnum.Deactivated,
  );
  protected readonly isResending = signal(false);
  protected readonly wasResent = signal<boolean | null>(null);
  protected readonly notifications = new ServerSetting(
    computed(() => this.own.user().notifications),
    (isOn) => this.toggleNotifications(isOn),
  );
  protected readonly deviceNotifications = new AccountSetting('deviceNotifications', (isOn) =>
    this.account.toggleDeviceNotifications(isOn),
  );

  constructor() {
    // The signal itself is passed, not its present value, so FormCare can follow it as the user
    // types.
    inject(FormCare).askWhile(this.canSave);
  }

  protected async saveEmailAdress(): Promise<void> {
    if (!this.canSave()) return;
    // Kept for the comparison after the request, because the user may type on while it runs.
    const email = this.email().trim();
    this.isSaving.set(true);
    this.result.set(null);
    const answer = await firstValueFrom(this.account.changeEmail(email));
    // On success the draft goes back to the stored address, unless the user has typed another one
    // meanwhile. Otherwise the branches pick a text: no answer, a domain that is not allowed, too
    // many attempts, and for any other refusal the 'used' text.
    if (answer === true) {
      // The present address holds until the new one is confirmed.
      if (this.email().trim() === email) this.email.set(this.storedEmail());
    } else if (answer.isUnanswered) this.errorText.set(NO_CONNECTION);
    else if (answer.shortMessage === ServerErrorCode.DomainNotAllowed)
      this.errorText.set(`${TEXTS}emailaddress_domain_error`);
    else if (answer.shortMessage === 'limit_reached')
      this.errorText.set('dashboard.settings.tooManyAttempts');
    else this.errorText.set(`${TEXTS}used`);
    // errorText is not reset by a success, so it has a meaning only while this is false.
    this.result.set(answer === true);
    this.isSaving.set(false);
  }

  protected async resendVerificationEmail(): Promise<void> {
    this.wasResent.set(null);
    this.isResending.set(true);
    // The mail goes to the stored address, not to a draft that may stand in the input.
    const answer = await firstValueFrom(this.account.resendVerificationEmail(this.storedEmail()));
    this.isResending.set(false);
    this.wasResent.set(answer === true);
  }

  /** The server can only flip this setting, so its present value is asked first: an earlier answer may have been lost. */
  private async toggleNotifications(notifications: boolean): Promise<boolean> {
    const stored = await firstValueFrom(this.account.info());
    // Without a known present value a flip could turn the setting the wrong way, so nothing is
    // sent.
    if (!(stored instanceof User)) return false;
    // If the server already holds the wanted value, no flip is sent and the change counts as done.
    // If it holds false and true is wanted, one flip is sent, and only the answer true counts as
    // success.
    const isSet =
      stored.notifications === notifications ||
      (await firstValueFrom(this.account.toggleEmailNotification())) === true;
    // The local user changes after the server has agreed, so a failed switch leaves the stored
    // value as it was.
    if (isSet) this.own.change({ notifications });
    return isSet;
  }
}
