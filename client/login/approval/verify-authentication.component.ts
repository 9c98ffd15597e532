/*
 * Sends the user's yes or no about a login to the server and shows what came of it. The token of
 * the link is the secret that names the request. One answer is under way at a time, and a final
 * result replaces the buttons with a text. If the server did not reply, the buttons stay for
 * another try, and that the earlier answer may have arrived is remembered. A new token resets both
 * the result and this memory.
 */
import { ChangeDetectionStrategy, Component, inject, input, linkedSignal, signal } from '@angular/core';
import { AuthService } from '@api/auth/auth.service';
import { ServerErrorCode } from '@core/request/server-error-code';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { firstValueFrom } from 'rxjs';
import { StepComponent } from '../start/step.component';
import { UnknownLoginComponent } from '../requests/unknown-login.component';

type Answer = 'accept' | 'deny';

/** The page of a mailed link: lets the device that asked for the mail in, or not. */
@Component({
  selector: 'app-verify-authentication',
  imports: [DIALOG_PARTS, StepComponent, UnknownLoginComponent],
  template: `
    <app-start-step heading="login.loginForm.verify.title" [alwaysShowsLogo]="true">
      <p class="purpose" role="status">
        {{ requestResult() || 'login.loginForm.verify.description' | translate }}
      </p>
      @if (!requestResult()) {
        <div class="note" role="alert">
          @if (isUnanswered()) {
            {{ 'login.serverUnreachable' | translate }}
          }
        </div>
        <app-button
          type="button"
          buttonTypeNew="textButtonPrimary"
          buttonSize="large"
          text="login.loginForm.verify.accept"
          [disabled]="sent() === 'deny'"
          [loading]="sent() === 'accept'"
          (clicked)="respond('accept')"
        />
        <app-button
          type="button"
          text="login.loginForm.verify.deny"
          buttonTypeNew="textButtonSecondary"
          buttonSize="large"
          [disabled]="sent() === 'accept'"
          [loading]="sent() === 'deny'"
          (clicked)="respond('deny')"
        />
        <div class="links">
          <button type="button" class="link" (click)="visibleModal.set(true)">
            {{ 'login.loginForm.verify.notYou' | translate }}
          </button>
        </div>
      } @else if (requestResult() !== 'login.loginForm.verify.verifiedSuccess') {
        <p class="purpose">{{ 'login.loginForm.verify.closeTab' | translate }}</p>
      }
    </app-start-step>

    @if (visibleModal()) {
      <app-modal [width]="500" [hideCloseBtn]="true" (close)="visibleModal.set(false)">
        <app-modal-head>{{ 'dashboard.authRequestModal.notUserRequest.title' | translate }}</app-modal-head>
        <app-modal-content><app-unknown-login /></app-modal-content>
        <app-modal-footer>
          <app-button
            type="button"
            buttonType="containedButton"
            text="dashboard.authRequestModal.notUserRequest.close"
            (clicked)="visibleModal.set(false)"
          />
        </app-modal-footer>
      </app-modal>
    }
  `,
  styleUrl: '../keys/key-step.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class VerifyAuthenticationComponent {
  readonly authToken = input.required<string>();
  private readonly auth = inject(AuthService);

  protected readonly visibleModal = signal(false);
  /** The answer that is under way. */
  protected readonly sent = signal<Answer | null>(null);
  /** Translation key. A second link opened in the same window starts anew. */
  protected readonly requestResult = linkedSignal({ source: this.authToken, computation: () => '' });
  /**
   * True after an attempt that got no reply. It shows the notice about the unreachable server and
   * also changes how the next refusal is read, see respond.
   */
  protected readonly isUnanswered = linkedSignal({ source: this.authToken, computation: () => false });

  protected async respond(action: Answer): Promise<void> {
    const authSecret = this.authToken().trim();
    // An empty token names no request. The second test stops a click that comes while an answer is
    // still on its way, so accept and deny cannot overtake each other.
    if (!authSecret || this.sent()) return;
    this.sent.set(action);
    const answer = await firstValueFrom(this.auth.verify(authSecret, action));
    // Has to come before the comparison of tokens. If another link was opened meanwhile, its
    // buttons would otherwise stay locked by the answer to the former one.
    this.sent.set(null);
    // The result belongs to the former link, and the signals have already been reset for the new
    // one.
    if (authSecret !== this.authToken().trim()) return;
    const accept = action === 'accept';
    // The first answer counts, even if its confirmation got lost.
    const mayHaveAnswered = this.isUnanswered();
    // An error without a status means that no reply came. The previous value must be read before
    // this line overwrites it.
    this.isUnanswered.set(answer !== true && !answer.status);
    if (answer === true) {
      console.info(
        `[INFO] VerifyAuthenticationComponent.respond successfully ${accept ? 'verified' : 'denied'} device`,
      );
      return this.requestResult.set(
        accept ? 'login.loginForm.verify.verifiedSuccess' : 'login.loginForm.verify.deniedSuccess',
      );
    }
    console.error(
      '[ERROR] VerifyAuthenticationComponent.respond verifying authentication failed, for the following reason:',
      answer,
    );
    // The server no longer knows the request. Suppose the first click on accept got no reply and
    // the second one gets DeviceNotFound: the first has probably settled the request, so the text
    // says settled. With no lost reply before it, the same code means an invalid link. An error
    // without a status matches none of these branches, so the result stays empty and the buttons
    // remain.
    if (answer.shortMessage === ServerErrorCode.DeviceNotFound)
      this.requestResult.set(
        mayHaveAnswered ? 'login.loginForm.verify.settled' : 'login.loginForm.verify.invalidTokenError',
      );
    else if (answer.shortMessage === ServerErrorCode.NoSecondFactor)
      this.requestResult.set('login.loginForm.error.noSecondFactor');
    else if (answer.status) this.requestResult.set('login.loginForm.verify.error');
  }
}
