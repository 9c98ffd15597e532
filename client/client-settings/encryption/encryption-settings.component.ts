/*
 * Shows the public halves of the user's keys with a fingerprint, and reveals the private halves
 * once the account password has been checked. The public part is a resource that runs
 * readPublicKeys() at the start and again whenever the password card's result moves to or away
 * from 'success'. The private part begins with setPrivateKey(), which fills the privateKeys
 * signal; download() then saves that same text. The two paths share no state, so a failed password
 * check leaves the public keys on display.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  resource,
  signal,
  viewChild,
} from '@angular/core';
import { FormsModule } from '@angular/forms';
import { DataEncoding } from '@base/crypto/enums';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import { saveAsFile } from '@base/save-file';
import { injectCopy } from '@core/dialogs/inject-copy';
import { type ComponentLog, LOG } from '@core/logging/log';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { EncryptionService } from '@crypto/encryption.service';
import { ButtonComponent } from '@kit/button/button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { EmojiSasComponent } from '@kit/keys/emoji-sas.component';
import { QrCodeComponent } from '@kit/media/qr-code.component';
import { AccordionItemComponent } from '@kit/panels/accordion-item.component';
import { CardComponent } from '@kit/panels/card.component';
import { InfoBannerComponent } from '@kit/panels/info-banner.component';
import { SettingNoticeComponent } from '@kit/settings/setting-notice.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TranslatePipe } from '@ngx-translate/core';
import { OwnAccountService } from '../own-account.service';
import { ChatKeyFileComponent } from './chat-key-file.component';
import { KeyPasswordComponent } from './key-password.component';

/** The user's own keys: their fingerprint, a backup, and the password that protects them. */
@Component({
  selector: 'app-encryption-settings',
  imports: [
    AccordionItemComponent,
    ButtonComponent,
    CardComponent,
    ChatKeyFileComponent,
    EmojiSasComponent,
    FormsModule,
    InfoBannerComponent,
    KeyPasswordComponent,
    LabelInputComponent,
    QrCodeComponent,
    SettingNoticeComponent,
    SettingsPageComponent,
    SpinnerComponent,
    TranslatePipe,
  ],
  templateUrl: './encryption-settings.component.html',
  styleUrl: '../controls.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class EncryptionSettingsComponent {
  private readonly encryption = inject(EncryptionService);
  private readonly own = inject(OwnAccountService);
  protected readonly copy = injectCopy();

  protected readonly megolmEnabled = inject(DeveloperToolsService).isFlagEnabled(DeveloperFlags.Megolm);
  /**
   * Undefined until the view holds the password card, hence the optional calls on it here and in
   * getLog().
   */
  private readonly keyPassword = viewChild(KeyPasswordComponent);
  /** With a new password, a user without a signing key gets one. The keys are then read again. */
  private readonly wasChanged = computed(() => this.keyPassword()?.result() === 'success');
  /**
   * False is a real parameter value, so the first load starts without waiting for a password
   * change; only undefined would keep the loader idle.
   */
  protected readonly keys = resource({ params: this.wasChanged, loader: () => this.readPublicKeys() });
  protected readonly accountPassword = signal('');
  protected readonly isChecking = signal(false);
  /**
   * Translation key of the last failed check, or null when the password was accepted.
   * setPrivateKey() uses it to decide whether to go on.
   */
  protected readonly revealError = signal<string | null>(null);
  /**
   * JSON text of both private keys, empty until they are revealed. Its truthiness is what the log
   * reports as isRevealed.
   */
  protected readonly privateKeys = signal('');

  /** Leaves out everything about the typed passwords. */
  @LOG('EncryptionSettingsComponent')
  async getLog(): Promise<ComponentLog> {
    // The private keys enter the log only as a yes or no. The two fingerprint fields come from the
    // public signing key and are undefined while there is none.
    return {
      isLoading: this.keyPassword()?.isLoading(),
      keyPasswordResult: this.keyPassword()?.result(),
      isRevealed: !!this.privateKeys(),
      revealError: this.revealError(),
      passwordRestrictions: this.own.passwordRestrictions(),
      publicKeyFingerprintQRCode: this.keys.value()?.fingerprint?.base64,
      publicKeyFingerprintHex: this.keys.value()?.fingerprint?.hex,
    };
  }

  /**
   * Checks the account password first and reads the private keys only after that. The order
   * matters: once privateKeys is set, the keys count as revealed.
   */
  protected async setPrivateKey(): Promise<void> {
    // An empty password is not sent, and a second call during a running check does nothing.
    if (!this.accountPassword() || this.isChecking()) return;
    this.isChecking.set(true);
    this.revealError.set(
      await this.own.checkPassword(
        this.accountPassword(),
        'dashboard.settings.encryption.accountPasswordWrong',
      ),
    );
    this.isChecking.set(false);
    if (this.revealError()) return;
    // Cleared only after a successful check, so that the accepted password does not stay in memory
    // with the form. After a wrong one the input is kept for correction.
    this.accountPassword.set('');
    const keys = await Promise.all([
      this.encryption.getPrivateEncKey(),
      this.encryption.getPrivateSigningKey(),
    ]);
    // A key that is null skips the export and stays null, so a user without a signing key can
    // still get the encryption key, as in {"encryption":{...},"signing":null}.
    const [encryption, signing] = await Promise.all(
      keys.map(async (key) => key && SubtleCryptoWrapper.exportKeyAsJWK(key)),
    );
    this.privateKeys.set(JSON.stringify({ encryption, signing }));
  }

  /**
   * Needs setPrivateKey() to have succeeded before, because it saves whatever privateKeys holds at
   * that moment.
   */
  protected download(): void {
    saveAsFile(new Blob([this.privateKeys()], { type: 'text/plain' }), 'private-key.jwk');
  }

  /** Null when this device has no keys. */
  private async readPublicKeys() {
    try {
      const privateKey = await this.encryption.getPrivateEncKey();
      if (!privateKey) return null;
      // Only the private key is fetched, and its public half is derived from it, so the two shown
      // here belong together.
      const encryption = await SubtleCryptoWrapper.exportKeyAsStrJWK(
        await SubtleCryptoWrapper.RSA_OAEP_publicKeyFromPrivateKey(privateKey),
      );
      const signingKey = await this.encryption.getPrivateSigningKey();
      // The fingerprint is that of the signing key, not of the encryption key, so without a
      // signing key there is none, while the encryption key is still returned.
      if (!signingKey) return { encryption, signing: '', fingerprint: null };
      const publicKey = await SubtleCryptoWrapper.RSA_SSA_publicKeyFromPrivateKey(signingKey);
      const bytes = await SubtleCryptoWrapper.getRSAKeyFingerprint(
        publicKey,
        null,
        DataEncoding.ARRAY_BUFFER,
      );
      // The same bytes in two notations. The pattern puts a colon after each pair of digits except
      // the last: "a1b2c3" becomes "a1:b2:c3".
      const fingerprint = {
        base64: SubtleCryptoWrapper.arrayBufferTo(bytes!, DataEncoding.BASE64),
        hex: SubtleCryptoWrapper.arrayBufferTo(bytes!, DataEncoding.HEX).replace(/..(?!$)/g, '$&:'),
      };
      return { encryption, signing: await SubtleCryptoWrapper.exportKeyAsStrJWK(publicKey), fingerprint };
    } catch (error) {
      console.error(
        '[ERROR] EncryptionSettingsComponent.ngOnInit failed to generate public key fingerprint',
        error,
      );
      // A failure ends in the same null as a device without keys, so the resource gets a value and
      // not an error state.
      return null;
    }
  }
}
