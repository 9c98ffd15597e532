/*
 * Takes the key password, has the stored keys service unlock the server's keys with it, and shows
 * a translated error if that fails. If the server has no keys, the parent is told instead. After a
 * successful unlock the password is also compared with the account password, which decides whether
 * the user lands in the chats or in the password settings.
 */
import { ChangeDetectionStrategy, Component, inject, output, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { Router } from '@angular/router';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { SecurityService } from '@crypto/security.service';
import { StoredKeysService } from '@crypto/stored-keys.service';
import { ButtonComponent } from '@kit/button/button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { PasswordFormComponent } from '@kit/controls/password-form.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { TranslatePipe } from '@ngx-translate/core';
import { StepComponent } from '../start/step.component';
import { KEY_ERRORS } from './key-errors';

/**
 * The template disables the button below this length, but the enter key calls setPassword()
 * directly, so the length is checked there as well.
 */
const MIN_LENGTH = 8;

/** Opens the keys that the server keeps for the user with their key password. */
@Component({
  selector: 'app-set-private-key-password',
  imports: [
    ButtonComponent,
    FocusOnInitDirective,
    FormsModule,
    LabelInputComponent,
    PasswordFormComponent,
    TranslatePipe,
    StepComponent,
  ],
  template: `
    <app-start-step
      heading="login.setPrivateKey.password.title"
      text="login.setPrivateKey.password.description"
      [canGoBack]="true"
      (back)="onClose.emit()"
    >
      <div class="fields">
        <app-password-form [purpose]="'dashboard.settings.encryption.title' | translate">
          <app-label-input
            appFocusOnInit
            type="password"
            name="password"
            autocomplete="off"
            [label]="'login.encryPassModal.encryPass' | translate"
            [placeholder]="'login.encryPassModal.encryPass.placeholder' | translate"
            [valid]="error() ? false : null"
            [(ngModel)]="password"
            (enter)="setPassword()"
          />
        </app-password-form>
        <div class="note" role="alert">{{ error() | translate }}</div>
        <app-button
          type="button"
          text="login.encryPassModal.goOn"
          buttonTypeNew="textButtonPrimary"
          buttonSize="large"
          [disabled]="password().length < minLength"
          [loading]="isLoading()"
          (clicked)="setPassword()"
        />
      </div>
      <div class="links">
        <button type="button" class="link" (click)="forgotten.emit()">
          {{ 'login.encryPassModal.encryPass.reset' | translate }}
        </button>
        <button type="button" class="link" (click)="logout()">
          {{ 'login.setPrivateKey.overview.logout' | translate }}
        </button>
      </div>
    </app-start-step>
  `,
  styleUrl: './key-step.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SetPrivateKeyPasswordComponent {
  readonly onClose = output<void>();
  /**
   * Emitted by the link for a forgotten password. This component changes nothing itself, and the
   * parent picks the next step.
   */
  readonly forgotten = output<void>();
  /** The server says that it holds no keys any more. */
  readonly keyGone = output<void>();
  private readonly storedKeys = inject(StoredKeysService);
  private readonly security = inject(SecurityService);
  private readonly dialogs = inject(GlobalDialogMessageService);
  private readonly router = inject(Router);

  protected readonly minLength = MIN_LENGTH;
  protected readonly password = signal('');
  protected readonly isLoading = signal(false);
  /** Translation key. */
  protected readonly error = signal('');

  /**
   * An empty field is ignored without a message. One to seven characters give an error without a
   * call to the service, and from eight on the unlock is tried.
   */
  protected async setPassword(): Promise<void> {
    if (this.isLoading() || !this.password()) return;
    if (this.password().length < MIN_LENGTH) return this.error.set('login.encryPassModal.error');
    this.isLoading.set(true);
    const outcome = await this.storedKeys.unlock(this.password());
    // enter() is awaited, so the loading state covers the comparison, the notice and the
    // navigation, and a second submit is held off until then.
    if (outcome === 'done') await this.enter();
    else if (outcome === 'noKey') this.keyGone.emit();
    else this.error.set(KEY_ERRORS[outcome] ?? 'login.encryPassModal.error');
    this.isLoading.set(false);
  }

  protected logout(): void {
    void this.router.navigateByUrl('/logout');
  }

  /** The server learns the account password, and must not open the keys with it. */
  private async enter(): Promise<void> {
    // The comparison with true matters: the check can also return an ApiError, which is an object
    // and so would count as truthy. A check that failed is therefore treated as "not the same",
    // and the user goes on to the chats. The keys are already unlocked at this point, so the
    // answer affects only the notice and the page that follows.
    const isAccountPassword = (await this.security.isAccountPassword(this.password())) === true;
    const texts = 'dashboard.settings.password';
    // The notice is awaited, so the navigation to the password settings starts after its promise
    // has resolved.
    if (isAccountPassword)
      await this.dialogs.showNotice(DialogMessageKind.warning, `${texts}.saveButton`, `${texts}.samePass`);
    // The button shows that it works until the first chats have loaded.
    const page = isAccountPassword ? '/client-settings/password' : '/chats';
    // The history entry is replaced, so that going back does not return to the password step.
    await this.router.navigateByUrl(page, { replaceUrl: true });
  }
}
