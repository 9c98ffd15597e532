/*
 * Shows the address that the login mail went to, a countdown and a button to send it again. It
 * files no request itself: the address, the seconds left, the busy state and the error come in as
 * inputs, and the user's two wishes go out as events for the parent to carry out. Sending again is
 * passed on at once, while going back first passes a confirmation dialog.
 */
import { ChangeDetectionStrategy, Component, input, output } from '@angular/core';
import { ButtonComponent } from '@kit/button/button.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { InfoBannerComponent } from '@kit/panels/info-banner.component';
import { TranslatePipe } from '@ngx-translate/core';
import { StepComponent } from '../start/step.component';

/** Waits for the user to open the link in their mail. */
@Component({
  selector: 'app-email-login',
  imports: [ButtonComponent, InfoBannerComponent, StepComponent, TranslatePipe],
  template: `
    <app-start-step
      heading="login.loginForm.emailLogin.description.title"
      [canGoBack]="true"
      (back)="askToCancel()"
    >
      <p class="purpose">
        {{ 'login.loginForm.emailLogin.description.part1' | translate }}
        <b
          ><bdi>{{ email() }}</bdi></b
        >
      </p>
      <app-info-banner [text]="'login.loginForm.emailLogin.description.part2' | translate" />
      <div class="note" role="alert">{{ error() }}</div>
      <app-button
        type="button"
        buttonTypeNew="textButtonPrimary"
        buttonSize="large"
        text="login.loginForm.login.resendEmail"
        [disabled]="secondsLeft() > 0"
        [loading]="isBusy()"
        (clicked)="resend.emit()"
      />
      <p class="purpose">
        @if (secondsLeft(); as time) {
          {{ 'login.loginForm.device.resend.timer' | translate: { time } }}
        }
      </p>
    </app-start-step>
  `,
  styleUrl: '../keys/key-step.css',
  styles: '.purpose { min-height: 20px; overflow-wrap: anywhere; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class EmailLoginComponent {
  readonly email = input.required<string>();
  /**
   * While this is above zero the button for another mail is disabled and the timer text is drawn.
   * Zero, also the default, enables the button and removes the text.
   */
  readonly secondsLeft = input(0);
  readonly isBusy = input(false);
  /** Already translated. */
  readonly error = input('');
  readonly resend = output<void>();
  readonly back = output<void>();
  private readonly dialogs = injectDialogs();

  protected async askToCancel(): Promise<void> {
    const isAgreed = await this.dialogs.confirm({
      title: 'login.loginForm.login.cancelEmail.title',
      message: 'login.loginForm.login.cancelEmail.desc',
      confirm: 'login.loginForm.login.cancelEmail.confirm',
      cancel: 'login.loginForm.login.cancelEmail.cancel',
    });
    // Declining leaves the step and the request as they are. The parent hears nothing until the
    // user has agreed, so it may drop the request on this event without asking again.
    if (isAgreed) this.back.emit();
  }
}
