import {
  ChangeDetectionStrategy,
  Component,
  inject,
  input,
  output,
  signal,
  type OnInit,
} from '@angular/core';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { AuthRequestType } from '@core/models/people/device-auth';
import { ApiError } from '@core/request/api-error';
import { EmojiSasComponent } from '@kit/keys/emoji-sas.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { InfoBannerComponent } from '@kit/panels/info-banner.component';
import type { Countdown } from './countdown';
import { LoginRequestService } from './login-request.service';

/** Asks the devices on which the user is logged in, and shows the pictures to compare with theirs. */
@Component({
  selector: 'app-device-login',
  imports: [DIALOG_PARTS, EmojiSasComponent, InfoBannerComponent],
  template: `
    @if (hasFailed()) {
      <app-modal [width]="394" [centerVertically]="true" [hideCloseBtn]="true" (close)="close.emit()">
        <app-modal-head>{{ 'login.loginForm.device.rejected' | translate }}</app-modal-head>
        <app-modal-content>{{ 'login.loginForm.device.rejected.failed.req' | translate }}</app-modal-content>
        <app-modal-footer
          ><app-button
            type="button"
            buttonType="containedButton"
            text="login.link.refused.login"
            (clicked)="close.emit()"
        /></app-modal-footer>
      </app-modal>
    } @else if (!requests.isKeyShown()) {
      <app-modal [width]="560" [centerVertically]="true" (close)="askToCancel()">
        <app-modal-head>{{ 'login.loginForm.device.title' | translate }}</app-modal-head>
        <app-modal-content>
          <p>{{ 'login.loginForm.login.device.description' | translate }}</p>
          <app-emoji-sas [key]="requests.tempKeyPair()?.publicKey" />
          @if (countdown().numOfSecondsLeft(); as time) {
            <app-info-banner [text]="'login.loginForm.login.device.hint' | translate: { time }" />
          }
        </app-modal-content>
        <app-modal-footer>
          <app-button
            type="button"
            buttonType="textButton"
            text="login.loginForm.device.cancel.button"
            (clicked)="askToCancel()"
          />
          <app-button
            type="button"
            buttonType="containedButton"
            text="login.loginForm.device.resend"
            [disabled]="isSending() || countdown().numOfSecondsLeft() > 0"
            (clicked)="sendRequest()"
          />
        </app-modal-footer>
      </app-modal>
    }
  `,
  styles: 'app-emoji-sas { margin-block: var(--space-6); }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class DeviceLoginComponent implements OnInit {
  readonly email = input.required<string>();
  readonly countdown = input.required<Countdown>();
  readonly close = output<void>();
  /** The server takes no request until the countdown has ended. */
  readonly spamProtection = output<void>();
  protected readonly requests = inject(LoginRequestService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly dialogs = injectDialogs();

  protected readonly isSending = signal(false);
  protected readonly hasFailed = signal(false);

  ngOnInit(): void {
    void this.sendRequest();
  }

  protected async sendRequest(): Promise<void> {
    this.isSending.set(true);
    const answer = await this.requests.file(AuthRequestType.Device, this.email());
    this.isSending.set(false);
    if (answer === null) return;
    if (answer instanceof ApiError) return this.hasFailed.set(true);
    this.countdown().start(answer.rateLimitUntil);
    if (!answer.success) this.spamProtection.emit();
    else if (!answer.isHeard) this.tell('login.loginForm.error.preauthFailed');
  }

  protected async askToCancel(): Promise<void> {
    const isAgreed = await this.dialogs.confirm({
      title: 'login.loginForm.device.cancel.title',
      message: 'login.loginForm.device.cancel.desc',
      confirm: 'login.loginForm.device.cancel.button',
      cancel: 'login.loginForm.device.continue.button',
    });
    if (!isAgreed) return;
    const cancelling = this.requests.cancel();
    this.close.emit();
    const answer = await cancelling;
    if (answer === true) return this.tell('login.loginForm.device.canceled');
    console.error(`[ERROR] Couldn't cancel auth request : ${answer.shortMessage}, ${answer.message}`);
    this.messages.showToastFailure(answer);
  }

  private tell(text: string): void {
    this.messages.showToastWithHtml(DialogMessageKind.info, text).subscribe();
  }
}
