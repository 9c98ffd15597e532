/*
 * Asks the user's other devices for the private key over the auth socket and collects their
 * protected answers for as long as the component lives. Each submitted code is tried on the
 * collected answers in turn, and the first key that the stored keys service accepts leads to the
 * chats. Typing and trying can overlap, so the code signal is compared again after each failed
 * attempt.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, inject, output, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { openSealedJWK, RSA_OAEP_privateKeyFromEncryptedPem } from '@base/crypto/protected-keys';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { type KeyOutcome, StoredKeysService } from '@crypto/stored-keys.service';
import type { CodeProtectedKey } from '@e2ee/own-devices/auth-records';
import { AuthSocketService } from '@e2ee/own-devices/auth-socket.service';
import { ButtonComponent } from '@kit/button/button.component';
import { OtpInputComponent } from '@kit/controls/otp-input.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { TranslatePipe } from '@ngx-translate/core';
import { startWith } from 'rxjs';
import { StepComponent } from '../start/step.component';
import { KEY_ERRORS } from './key-errors';

/**
 * The values are the last part of a translation key: NoKey becomes
 * 'login.setPrivateKey.otherDevice.noKeyError' in fail().
 */
enum OtherDeviceKeyError {
  Generic = 'genericError',
  NoKey = 'noKeyError',
}

const CODE_LENGTH = 6;

/** Fetches the private key from another device of the user, which shows the code that opens it. */
@Component({
  selector: 'app-set-private-key-other-device',
  imports: [ButtonComponent, FocusOnInitDirective, OtpInputComponent, StepComponent, TranslatePipe],
  template: `
    <app-start-step
      heading="login.setPrivateKey.otherDevice.title"
      text="login.setPrivateKey.otherDevice.description"
      [canGoBack]="true"
      (back)="onClose.emit()"
    >
      <div class="fields">
        <app-otp-input
          appFocusOnInit
          [attr.aria-label]="'login.setPrivateKey.otherDevice.code' | translate"
          (valueChange)="onInput($event ?? '')"
          (enter)="submitKey()"
        />
        <div class="note" role="alert">{{ error() | translate }}</div>
        <app-button
          type="button"
          buttonTypeNew="textButtonPrimary"
          buttonSize="large"
          text="login.encryPassModal.goOn"
          [disabled]="code().length < codeLength"
          [loading]="isLoading()"
          (clicked)="submitKey()"
        />
      </div>
    </app-start-step>
  `,
  styleUrl: './key-step.css',
  styles: '.note { white-space: pre-line; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SetPrivateKeyOtherDeviceComponent {
  readonly onClose = output<void>();
  private readonly socket = inject(AuthSocketService);
  private readonly storedKeys = inject(StoredKeysService);
  private readonly router = inject(Router);

  protected readonly codeLength = CODE_LENGTH;
  protected readonly code = signal('');
  protected readonly isLoading = signal(false);
  /** Translation key. */
  protected readonly error = signal('');
  /** Each device that answers has a code of its own. */
  private readonly keySyncResponses: CodeProtectedKey[] = [];

  /**
   * The answers are subscribed to before the first request goes out, so that an early answer is
   * not missed.
   */
  constructor() {
    this.socket.keySyncPayload$
      .pipe(takeUntilDestroyed())
      .subscribe((key) => this.keySyncResponses.push(key));
    // The server ignores a connection that it does not know, and an answer may have been lost with the last one.
    const push = inject(SocketConnectionService);
    // startWith feeds in the present state, so a socket that is already connected sends the
    // request at once. Later connections ask again only while no answer has been collected.
    push.connected$.pipe(startWith(push.connected), takeUntilDestroyed()).subscribe((isConnected) => {
      if (isConnected && !this.keySyncResponses.length) this.socket.emitKeySyncRequest();
    });
    // This runs however the step is left, also after a successful import.
    inject(DestroyRef).onDestroy(() => this.socket.emitKeySyncAbort());
  }

  /**
   * Called on every change of the input. submitKey() ignores codes that are too short, so the
   * sixth character submits without a click.
   */
  protected onInput(code: string): void {
    this.code.set(code);
    this.error.set('');
    void this.submitKey();
  }

  protected async submitKey(): Promise<void> {
    const code = this.code();
    if (code.length < CODE_LENGTH || this.isLoading()) return;
    if (!this.keySyncResponses.length) {
      // The other device may have been reloaded, or its user has closed the question by mistake.
      this.socket.emitKeySyncRequest();
      return this.fail(OtherDeviceKeyError.NoKey);
    }
    // From here on other calls return early, so a code that is typed during the attempt is not
    // tried until this one has ended.
    this.isLoading.set(true);
    const outcome = await this.open(code);
    if (outcome === 'done') await this.router.navigateByUrl('/chats', { replaceUrl: true });
    this.isLoading.set(false);
    if (outcome === 'done') return;
    // Catches up on such a change. If 123456 fails and the field now holds 123457, the new code is
    // tried and no error is shown for the old one. If it now holds only 12345, the call returns at
    // its length check.
    if (code !== this.code()) return this.submitKey();
    const error = KEY_ERRORS[outcome];
    if (error) this.error.set(error);
    else this.fail(OtherDeviceKeyError.Generic);
  }

  /**
   * Reports the most telling failure. It stays 'wrongPassword' if the code opened nothing, and
   * becomes 'differentKey' as soon as one answer opened but could not be used, even if the code
   * fails on the answers after it.
   */
  private async open(code: string): Promise<KeyOutcome> {
    let failure: KeyOutcome = 'wrongPassword';
    for (const { encryptedPrivateKeyJWK: jwk, encryptedPrivateKey: pem = '' } of this.keySyncResponses) {
      try {
        // The JWK form is preferred. The PEM form brings no fingerprint of the signing key, which
        // is passed on as null.
        const keys = await (jwk
          ? openSealedJWK(jwk, code)
          : RSA_OAEP_privateKeyFromEncryptedPem(pem, code).then((key) => ({
              key,
              signingFingerprint: null,
            })));
        const outcome = await this.storedKeys.take(keys);
        // These three outcomes end the search even if more answers are waiting. The others move on
        // to the next device.
        if (outcome === 'done' || outcome === 'noAnswer' || outcome === 'foreignSigningKey') return outcome;
        failure = 'differentKey';
        console.warn(`[KEYS] Another device sent a key that cannot be used: ${outcome}`);
      } catch (error) {
        // An expected case when several devices have answered, since the code of one does not open
        // the answer of another.
        console.warn('[KEYS] The code does not open the key of another device', error);
      }
    }
    return failure;
  }

  private fail(error: OtherDeviceKeyError): void {
    this.error.set(`login.setPrivateKey.otherDevice.${error}`);
  }
}
