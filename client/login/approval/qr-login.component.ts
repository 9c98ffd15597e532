/*
 * Files a login request as soon as the dialog is created and draws the answer as a QR code.
 * LoginRequestService holds the request and its temporary key pair, and this component only turns
 * them into the text of the code. Two signals decide what is seen: the spinner while loading, then
 * the code, or an error with a retry button if the text is empty. Closing is only reported, so
 * withdrawing the request is up to the parent.
 */
import { ChangeDetectionStrategy, Component, inject, output, signal } from '@angular/core';
import { userKeyFingerprint } from '@base/crypto/user-keys';
import { AuthRequestType } from '@core/models/people/device-auth';
import { ApiError } from '@core/request/api-error';
import { QrCodeComponent } from '@kit/media/qr-code.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { LoginRequestService } from './login-request.service';

/** A code for the mobile app to scan. It names the request, and the key for which the app may wrap the user's own. */
@Component({
  selector: 'app-qr-login',
  imports: [DIALOG_PARTS, QrCodeComponent, SpinnerComponent],
  template: `
    <app-modal [width]="400" [centerVertically]="true" (close)="close.emit()">
      <app-modal-head>{{ 'login.loginForm.qr-code' | translate }}</app-modal-head>
      <app-modal-content>
        <p>
          {{ 'login.loginForm.qrCode.desc' | translate }} {{ 'login.loginForm.qrCode.desc.hint' | translate }}
        </p>
        <div class="code">
          @if (isLoading()) {
            <app-spinner />
          } @else if (qrCodeContent()) {
            <app-qr-code [content]="qrCodeContent()" [label]="'login.loginForm.qrCode.label' | translate" />
          } @else {
            <p role="alert">{{ 'login.loginForm.qrCode.error' | translate }}</p>
            <app-button
              type="button"
              buttonType="containedButton"
              text="login.loginForm.qrCode.retry"
              (clicked)="sendRequest()"
            />
          }
        </div>
        <p>{{ 'login.loginForm.qrCode.help.description' | translate }}</p>
        <ol>
          <li>{{ 'login.loginForm.qrCode.help.step1' | translate }}</li>
          <li>{{ 'login.loginForm.qrCode.help.step2' | translate }}</li>
          <li>{{ 'login.loginForm.qrCode.help.step3' | translate }}</li>
        </ol>
      </app-modal-content>
    </app-modal>
  `,
  styleUrl: '../requests/steps.css',
  styles: `
    .code {
      display: grid;
      place-content: center;
      justify-items: center;
      gap: var(--space-3);
      height: 224px;
      margin-block-end: var(--space-4);
      border-block-end: 1px solid var(--line);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class QrLoginComponent {
  readonly close = output<void>();
  private readonly requests = inject(LoginRequestService);

  protected readonly isLoading = signal(true);
  protected readonly qrCodeContent = signal('');

  constructor() {
    void this.sendRequest();
  }

  /**
   * Runs once from the constructor and again for a retry. A retry takes the place of the earlier
   * request in LoginRequestService, which reuses the key pair if it still holds one.
   */
  protected async sendRequest(): Promise<void> {
    this.isLoading.set(true);
    const answer = await this.requests.file(AuthRequestType.QrCode, null);
    // Three outcomes end as an empty secret: null for a withdrawn request, an ApiError, and a
    // request whose verdict would not reach this connection. A code for the last one could be
    // scanned and approved while this device heard nothing of it.
    const secret =
      answer !== null && !(answer instanceof ApiError) && answer.isHeard ? answer.authSecret : '';
    // Read after the request is filed, since filing is what creates the pair. It is null again
    // once the request has been forgotten.
    const key = this.requests.tempKeyPair()?.publicKey;
    // The text is the secret, a dollar sign and the fingerprint of the public key, in that order.
    // Without a secret or a key it stays empty, which the template shows as the error.
    this.qrCodeContent.set(secret && key ? `${secret}$${await userKeyFingerprint(key)}`.trim() : '');
    this.isLoading.set(false);
  }
}
