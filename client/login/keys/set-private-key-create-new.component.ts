import { ChangeDetectionStrategy, Component, computed, inject, input, output, signal } from '@angular/core';
import { Router } from '@angular/router';
import { defaultPasswordRestrictions } from '@core/models/company/company';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { KeyGenerationError } from '@crypto/own-keys/key-progress';
import type { KeyGenerationProgress } from '@crypto/encryption-records';
import { EncryptionService } from '@crypto/encryption.service';
import { SecurityService } from '@crypto/security.service';
import { ButtonComponent } from '@kit/button/button.component';
import { EnterNewPasswordComponent } from '@kit/controls/enter-new-password.component';
import { PasswordFormComponent } from '@kit/controls/password-form.component';
import { HoldTypingDirective } from '@kit/directives/hold-typing.directive';
import { InfoBannerComponent } from '@kit/panels/info-banner.component';
import { TranslatePipe } from '@ngx-translate/core';
import { BehaviorSubject } from 'rxjs';
import { StepComponent } from '../start/step.component';
import { KeyGenerationProgressComponent } from '@widgets/key-progress/key-generation-progress.component';

/** Time to see that every step is done. */
const LAST_LOOK_MS = 2000;

const ERROR_TEXTS: Readonly<Record<string, string>> = {
  [KeyGenerationError.Lock]: 'encryptInit.locked',
  [KeyGenerationError.Store]: 'encryptInit.notStored',
  [KeyGenerationError.NoAnswer]: 'encryptInit.noConnection',
};

/** Makes the user's keys under a new key password: their first ones, or new ones in place of those they cannot open. */
@Component({
  selector: 'app-set-private-key-create-new',
  imports: [
    ButtonComponent,
    EnterNewPasswordComponent,
    HoldTypingDirective,
    InfoBannerComponent,
    KeyGenerationProgressComponent,
    PasswordFormComponent,
    TranslatePipe,
    StepComponent,
  ],
  templateUrl: './set-private-key-create-new.component.html',
  styleUrl: './key-step.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SetPrivateKeyCreateNewComponent {
  /** The public key of those that the user cannot open. Null: the account has none yet, so that none are lost. */
  readonly lostKey = input.required<string | null>();
  readonly onClose = output<void>();
  /** The user has made keys on another device while this page was open. */
  readonly keyFound = output<void>();
  private readonly session = inject(TolvarinService);
  private readonly security = inject(SecurityService);
  private readonly encryption = inject(EncryptionService);
  private readonly router = inject(Router);

  protected readonly noKey = computed(() => this.lostKey() === null);
  protected readonly password = signal<string | null>('');
  protected readonly passwordValid = signal(false);
  protected readonly isComparing = signal(false);
  protected readonly isEncrypting = signal(false);
  /** Translation key. */
  protected readonly error = signal('');
  protected readonly keyGenerationSteps = new BehaviorSubject<KeyGenerationProgress[]>([]);
  protected readonly passwordRestrictions =
    this.session.userInfo?.settings?.password_restrictions ?? defaultPasswordRestrictions;

  /** What was said about the last password does not hold for the next one. */
  protected onPasswordChange(isValid: boolean): void {
    this.passwordValid.set(isValid);
    this.error.set('');
  }

  protected async createPrivateKey(): Promise<void> {
    if (!this.passwordValid() || this.isComparing() || this.isEncrypting()) return;
    const password = this.password()!;
    this.isComparing.set(true);
    const refusal = await this.comparePassword(password);
    this.isComparing.set(false);
    this.error.set(refusal);
    if (refusal) return;

    this.keyGenerationSteps.next([]);
    this.isEncrypting.set(true);
    const result = await this.encryption.generateKeys(password, this.keyGenerationSteps, this.lostKey());
    if (result === true) {
      setTimeout(() => void this.router.navigateByUrl('/chats', { replaceUrl: true }), LAST_LOOK_MS);
      return;
    }
    if (result.message === KeyGenerationError.Exists) return this.keyFound.emit();
    this.error.set(ERROR_TEXTS[result.message] ?? 'encryptInit.failed');
    this.isEncrypting.set(false);
  }

  /** Whoever learns the account password must not open the keys with it. */
  private async comparePassword(password: string): Promise<string> {
    const isSame = await this.security.isAccountPassword(password);
    if (isSame instanceof ApiError) return 'encryptInit.noConnection';
    return isSame ? 'login.setPrivateKey.reset.passwordIsAccountPasswordError' : '';
  }
}
