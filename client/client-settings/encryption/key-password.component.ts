/*
 * Collects the current and the new encryption password and hands them to KeyPasswordService, whose
 * answer ends up in the result signal. That signal drives the notice in the card and is also read
 * by the settings page around it, which reloads its keys on success. While isLoading is true, a
 * modal that cannot be closed shows the service's progress. The service is provided by this
 * component, so its progress and its memory of an unconfirmed change last as long as the card
 * does.
 */
import { ChangeDetectionStrategy, Component, computed, inject, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { EnterNewPasswordComponent } from '@kit/controls/enter-new-password.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { PasswordFormComponent } from '@kit/controls/password-form.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { FormCare } from '@kit/modal/form-care';
import { CardComponent } from '@kit/panels/card.component';
import { SettingNoticeComponent } from '@kit/settings/setting-notice.component';
import { KeyGenerationProgressComponent } from '@widgets/key-progress/key-generation-progress.component';
import { NO_CONNECTION, OwnAccountService } from '../own-account.service';
import { type KeyPasswordResult, KeyPasswordService } from './key-password.service';

/**
 * The Record type makes the compiler demand a text for every KeyPasswordResult, so a new result
 * cannot be added without one.
 */
const RESULT_TEXTS: Record<KeyPasswordResult, string> = {
  success: 'dashboard.settings.encryption.success',
  wrongPassword: 'dashboard.settings.encryption.wrongEncryptionPassword',
  accountPassword: 'login.setPrivateKey.reset.passwordIsAccountPasswordError',
  locked: 'dashboard.settings.encryption.locked',
  halfDone: 'dashboard.settings.encryption.halfDone',
  noConnection: NO_CONNECTION,
  failed: 'dashboard.settings.encryption.failed',
};

/** The card in which the encryption password is changed. */
@Component({
  selector: 'app-key-password',
  imports: [
    CardComponent,
    DIALOG_PARTS,
    EnterNewPasswordComponent,
    FormsModule,
    KeyGenerationProgressComponent,
    LabelInputComponent,
    PasswordFormComponent,
    SettingNoticeComponent,
  ],
  providers: [KeyPasswordService],
  template: `
    <app-card
      title="dashboard.settings.encryption.changePassword"
      description="dashboard.settings.encryption.description3"
    >
      <div class="stack">
        <app-password-form [purpose]="'dashboard.settings.encryption.title' | translate">
          <app-label-input
            type="password"
            autocomplete="current-password"
            [label]="'login.setPrivateKey.reset.label3' | translate"
            [valid]="result() !== 'wrongPassword'"
            [(ngModel)]="passCurr"
            (enter)="changeKeyPassword()"
          />
          <app-enter-new-password
            passwordMatchesString="dashboard.settings.encryption.passwordMatches"
            [label]="'login.setPrivateKey.reset.label' | translate"
            [repeatLabel]="'login.setPrivateKey.reset.label2' | translate"
            [placeholder]="'login.setPrivateKey.reset.placeholder' | translate"
            [repeatPlaceholder]="'login.setPrivateKey.reset.placeholder2' | translate"
            [passwordRestrictions]="own.passwordRestrictions()"
            [(password)]="newPassword"
            [(reset)]="resetPassword"
            (passwordValidated)="validationSucceed.set($event)"
            (submit)="changeKeyPassword()"
          />
        </app-password-form>
        @let outcome = result();
        <app-setting-notice
          [successText]="texts.success"
          [errorText]="texts[outcome ?? 'failed']"
          [success]="outcome && outcome === 'success'"
        />
        <app-button
          text="dashboard.settings.encryption.changePassword"
          buttonType="containedButton"
          [disabled]="!canSubmit()"
          (clicked)="changeKeyPassword()"
        />
      </div>
    </app-card>
    @if (isLoading()) {
      <app-modal [allowClose]="false" [centerVertically]="true" [width]="600">
        <app-modal-head>{{ 'dashboard.settings.encryption.changePassword' | translate }}</app-modal-head>
        <app-modal-content><app-key-generation-progress [steps]="keyPassword.progress$" /></app-modal-content>
      </app-modal>
    }
  `,
  styleUrl: '../controls.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class KeyPasswordComponent {
  protected readonly own = inject(OwnAccountService);
  protected readonly keyPassword = inject(KeyPasswordService);

  /**
   * Null means that no attempt has finished since the last start. The template then passes a null
   * success value to the notice, and the 'failed' text is merely a filler for its error input.
   */
  readonly result = signal<KeyPasswordResult | null>(null);
  readonly isLoading = signal(false);
  protected readonly texts = RESULT_TEXTS;
  protected readonly passCurr = signal('');
  /**
   * May become null through the two-way binding, which is why changeKeyPassword() falls back to an
   * empty string.
   */
  protected readonly newPassword = signal<string | null>('');
  protected readonly validationSucceed = signal(false);
  protected readonly resetPassword = signal<boolean | null>(false);
  /**
   * The rules for the new password are checked by its input component; here only the current one
   * must not be empty. Whether it is correct shows when the service tries to open the stored key.
   */
  protected readonly canSubmit = computed(() => this.validationSucceed() && !!this.passCurr());

  constructor() {
    // The condition holds while a complete input has not been submitted. It drops during the
    // change itself and again after a success, when passCurr is emptied.
    inject(FormCare).askWhile(() => this.canSubmit() && !this.isLoading());
  }

  protected async changeKeyPassword(): Promise<void> {
    // The disabled button is not enough as a guard, because the enter and submit events of the
    // inputs call this method directly.
    if (!this.canSubmit() || this.isLoading()) return;
    this.isLoading.set(true);
    // Without this reset, a second success in a row would leave the signal unchanged, and the
    // settings page would not read the keys again.
    this.result.set(null);
    this.result.set(await this.keyPassword.change(this.passCurr(), this.newPassword() ?? ''));
    // Reached after failures too, since change() turns errors into a result and does not reject.
    // Otherwise the modal, which the user cannot close, would stay open.
    this.isLoading.set(false);
    // After a failure both passwords stay in the form. A retry with the same pair is what lets the
    // service recognise a change that the server made without confirming it.
    if (this.result() !== 'success') return;
    this.passCurr.set('');
    this.resetPassword.set(true);
  }
}
