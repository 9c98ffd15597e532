/*
 * Sets up an authenticator app in the middle of a login, going from the QR code over a first code
 * to the recovery codes. One method, `goOn`, serves the whole way: it looks at what has been
 * reached and does the next thing, and it also repeats a request that failed. Email and password
 * go along with both requests. At the end the parent gets the code and finishes the login itself,
 * reporting its progress and errors back through inputs.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  input,
  output,
  signal,
  type OnInit,
} from '@angular/core';
import { MfaService, type TotpDetails, TotpSetupStep } from '@api/account/mfa.service';
import { injectCopy } from '@core/dialogs/inject-copy';
import { ApiError } from '@core/request/api-error';
import { ButtonComponent } from '@kit/button/button.component';
import { OtpInputComponent } from '@kit/controls/otp-input.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { HoldTypingDirective } from '@kit/directives/hold-typing.directive';
import { QrCodeComponent } from '@kit/media/qr-code.component';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';
import { holdBackupCodes } from '@widgets/second-factor/hold-backup-codes';
import { firstValueFrom } from 'rxjs';
import { StepComponent } from '../start/step.component';
import { type SecondFactor, TOTP_LENGTH } from './second-factor';

/** Sets one-time codes up during the login, for an account whose organisation demands them. */
@Component({
  selector: 'app-totp-enrolment',
  imports: [
    ButtonComponent,
    FocusOnInitDirective,
    HoldTypingDirective,
    OtpInputComponent,
    QrCodeComponent,
    StepComponent,
    TranslatePipe,
  ],
  templateUrl: './totp-enrolment.component.html',
  styleUrl: '../keys/key-step.css',
  styles: `
    .secret {
      display: flex;
      align-items: center;
      gap: var(--space-4);
    }

    .secret > div {
      display: grid;
      justify-items: start;
      gap: var(--space-1);
    }

    small {
      color: var(--text-faint);
      font: var(--type-meta);
    }

    code {
      overflow-wrap: anywhere;
      user-select: text;
    }

    .link {
      min-height: var(--target-min);
    }

    ul {
      display: grid;
      gap: var(--space-1);
      padding: var(--space-3);
      border-radius: var(--radius-l);
      background: var(--sunken);
      text-align: center;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class TotpEnrolmentComponent implements OnInit {
  readonly email = input.required<string>();
  readonly password = input.required<string>();
  /** Of the login that ends the set-up; the error is already translated. */
  readonly isBusy = input(false);
  readonly error = input('');
  readonly submitted = output<SecondFactor>();
  readonly back = output<void>();
  private readonly mfa = inject(MfaService);
  private readonly translate = inject(TranslateService);
  protected readonly copyVerificationCodeToClipboard = injectCopy();

  protected readonly steps = TotpSetupStep;
  protected readonly step = signal(TotpSetupStep.QrCodeVerificationCode);
  /**
   * Null until the server has sent the details. `goOn` takes that as the sign that the first
   * request is still to be made.
   */
  protected readonly totpDetails = signal<TotpDetails | null>(null);
  protected readonly totpError = signal('');
  protected readonly token = signal('');
  protected readonly isAsking = signal(false);
  /**
   * Holds `goOn` back on the code step alone: five digits of six block it there, while an empty
   * token does not matter beside the QR code.
   */
  protected readonly lacksCode = computed(
    () => this.step() === TotpSetupStep.AuthenticatorCode && this.token().length !== TOTP_LENGTH,
  );

  constructor() {
    // Gets the signal and not its present value, so that later steps can be followed.
    holdBackupCodes(this.step);
  }

  /**
   * Required inputs have no value in the constructor yet, and reading them there throws. The first
   * request therefore starts here.
   */
  ngOnInit(): void {
    void this.goOn();
  }

  protected async goOn(): Promise<void> {
    // Keeps a double click from sending a request twice or skipping a step, and an incomplete code
    // from reaching the server.
    if (this.isAsking() || this.lacksCode()) return;
    this.totpError.set('');
    this.isAsking.set(true);
    // Without trouble the first call fetches the details, the second moves to the code step, the
    // third has the code checked, and the fourth hands it to the parent. If the first request
    // fails, the details stay null and the next call asks again.
    if (!this.totpDetails()) await this.validateUser();
    else if (this.step() === TotpSetupStep.QrCodeVerificationCode)
      this.step.set(TotpSetupStep.AuthenticatorCode);
    else if (this.step() === TotpSetupStep.AuthenticatorCode) await this.verifyUser();
    else this.submitted.emit({ token: this.token() });
    this.isAsking.set(false);
  }

  private async validateUser(): Promise<void> {
    const details = await firstValueFrom(this.mfa.init(this.email(), this.password()));
    if (details instanceof ApiError) this.totpError.set(this.getErrorMessage(details, 'init'));
    else this.totpDetails.set(details);
  }

  /**
   * A refused code leaves the step as it is, so the user can correct it and go on from there.
   */
  private async verifyUser(): Promise<void> {
    const answer = await firstValueFrom(this.mfa.verify(this.email(), this.password(), this.token()));
    if (answer === true) this.step.set(TotpSetupStep.RecoveryCodes);
    else this.totpError.set(this.getErrorMessage(answer, 'verify'));
  }

  /**
   * Looks for a text made for this error in this phase. `instant` returns the key itself when
   * there is no translation, and that is how a gap is recognised: the error's own message then
   * takes its place, and without one the text about a missing connection.
   */
  private getErrorMessage({ shortMessage, message }: ApiError, phase: 'init' | 'verify'): string {
    const key = `dashboard.security.totp.setup.error.${phase}.${shortMessage}`;
    const text: string = this.translate.instant(key);
    return text === key ? (message ?? this.translate.instant('encryptInit.noConnection')) : text;
  }
}
