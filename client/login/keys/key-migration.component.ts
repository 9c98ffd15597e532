/*
 * Finds out on creation whether the signing key is missing both on this device and on the server,
 * and if so opens a dialog when the changelog is reported closed, until a migration has succeeded.
 * Opening it makes an attempt at once with the password that the encryption service still
 * remembers. Without one, or when it is refused, the dialog waits for input. Each attempt checks
 * the password before it creates the key.
 */
import { ChangeDetectionStrategy, Component, inject, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import type { PubKeyEncryptedJWK } from '@base/crypto/protected-keys';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { defaultPasswordRestrictions } from '@core/models/company/company';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import type { KeyGenerationProgress } from '@crypto/encryption-records';
import { EncryptionService } from '@crypto/encryption.service';
import { SecurityService } from '@crypto/security.service';
import { EnterNewPasswordComponent } from '@kit/controls/enter-new-password.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { PasswordFormComponent } from '@kit/controls/password-form.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { TranslateService } from '@ngx-translate/core';
import { BehaviorSubject, filter, firstValueFrom, takeWhile } from 'rxjs';
import { KeyGenerationProgressComponent } from '@widgets/key-progress/key-generation-progress.component';
import { StoredKeysService } from '@crypto/stored-keys.service';

/** Time to see how it ended. */
const LAST_LOOK_MS = 2000;

/**
 * `failedToMigrate` comes after the password was accepted and lets the dialog close; the others
 * come from `checkPassword` and keep it open for another try.
 */
type MigrationError = 'wrongEncPass' | 'accountPassword' | 'failedToMigrate' | 'noConnection';

/** Gives a signing key to users whose keys date from before there were any. The dashboard always holds it. */
@Component({
  selector: 'app-key-migration',
  imports: [
    DIALOG_PARTS,
    EnterNewPasswordComponent,
    FormsModule,
    KeyGenerationProgressComponent,
    LabelInputComponent,
    PasswordFormComponent,
  ],
  templateUrl: './key-migration.component.html',
  styleUrl: './key-migration.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class KeyMigrationComponent {
  private readonly session = inject(TolvarinService);
  private readonly encryption = inject(EncryptionService);
  private readonly security = inject(SecurityService);
  private readonly storedKeys = inject(StoredKeysService);
  private readonly dialogs = inject(GlobalDialogMessageService);
  private readonly translate = inject(TranslateService);

  protected readonly showKeyMigrationDialog = signal(false);
  /** Asks for a new key password instead of the present one. */
  protected readonly showEnterNewEncKey = signal(false);
  protected readonly passwordValid = signal(false);
  protected readonly isLoading = signal(false);
  protected readonly encryptionPasswordCorrect = signal(false);
  protected readonly error = signal<MigrationError | null>(null);
  /**
   * Has to be read here: field initialisers run before the constructor body, which empties
   * `tempEncPass`.
   */
  protected readonly encryptionPassword = signal<string | null>(this.encryption.tempEncPass);
  protected readonly keyGenerationSteps = new BehaviorSubject<KeyGenerationProgress[]>([]);
  protected readonly passwordRestrictions =
    this.session.userInfo?.settings?.password_restrictions ?? defaultPasswordRestrictions;
  /**
   * Ends the subscription to the changelog. It stays false after a failure, so the next time the
   * changelog closes, the dialog opens again.
   */
  private isMigrated = false;

  constructor() {
    // Built before the asynchronous check because `takeUntilDestroyed()` without an argument needs
    // the injection context, which is gone once the promise resolves.
    const changelogClosed$ = this.session.showChangelog$.pipe(
      filter((isShown) => !isShown),
      takeWhile(() => !this.isMigrated),
      takeUntilDestroyed(),
    );
    this.encryption.tempEncPass = '';
    void this.checkNeedsMigration().then((isNeeded) => {
      if (isNeeded) changelogClosed$.subscribe(() => this.open());
      else this.encryptionPassword.set(null); // nobody else needs the password to stay in memory
    });
  }

  protected askForNewPassword(): void {
    // Empty password and reset validity make `migrateKey` return early until a new password has
    // been entered and found valid.
    this.encryptionPassword.set('');
    this.passwordValid.set(false);
    this.error.set(null);
    this.showEnterNewEncKey.set(true);
  }

  protected async migrateKey(): Promise<void> {
    const password = this.encryptionPassword();
    // An empty password ends the automatic attempt of `open` here, without an error. `isLoading`
    // keeps a second call from creating another key while one is under way.
    if (!password || this.isLoading() || (this.showEnterNewEncKey() && !this.passwordValid())) return;
    this.isLoading.set(true);
    this.encryptionPasswordCorrect.set(false);
    this.error.set(await this.checkPassword(password));
    // The dialog stays open with the error, and the form can be used again.
    if (this.error()) return this.isLoading.set(false);

    this.encryptionPasswordCorrect.set(true);
    const result = await this.encryption.createSigningKeyForExistingUser(password, this.keyGenerationSteps);
    this.isMigrated = result === true;
    if (!this.isMigrated) {
      this.error.set('failedToMigrate');
      const text = this.translate.instant('dashboard.migrateEncryptionKey.failed') as string;
      this.dialogs.showToast(DialogMessageKind.error, text).subscribe();
    }
    // Runs after success and failure alike. `isLoading` stays true during the wait, so no new
    // attempt can start before the dialog closes.
    setTimeout(() => {
      this.isLoading.set(false);
      this.showKeyMigrationDialog.set(false);
    }, LAST_LOOK_MS);
  }

  private open(): void {
    this.showKeyMigrationDialog.set(true);
    void this.migrateKey();
  }

  /** A new signing key replaces the old one everywhere, so only a server that says "none" makes it needed. */
  private async checkNeedsMigration(): Promise<boolean> {
    const { encryption } = this;
    // The checks on the device come first, so the server is asked only if encryption is on, the
    // signing key is missing and the private encryption key is there.
    if (!this.session.encryptionEnabled || (await encryption.getPrivateSigningKey())) return false;
    if (!(await encryption.getPrivateEncKey())) return false;
    const stored = await firstValueFrom(this.security.getPrivateKey('signing', 'jwk'));
    // A failed request does not tell whether a key exists, so it counts as not needed.
    if (stored instanceof ApiError) return false;
    // The server has a key that this device lacks: it is taken over, and `init` runs only if the
    // import worked.
    if (stored && (await encryption.importPrivateSigningKey(stored.privateKey as PubKeyEncryptedJWK)))
      await encryption.init();
    // False for a stored key even if its import failed, since a new one would replace it.
    return stored === null;
  }

  private async checkPassword(password: string): Promise<MigrationError | null> {
    // Only the present password can be tested against the stored keys; a new one goes straight to
    // the comparison with the account password.
    if (!this.showEnterNewEncKey()) {
      const outcome = await this.storedKeys.test(password);
      if (outcome !== 'done') return outcome === 'noAnswer' ? 'noConnection' : 'wrongEncPass';
    }
    // The key password must differ from the account password, so a match is refused even if it
    // opens the keys.
    const isAccountPassword = await this.security.isAccountPassword(password);
    if (isAccountPassword instanceof ApiError) return 'noConnection';
    return isAccountPassword ? 'accountPassword' : null;
  }
}
