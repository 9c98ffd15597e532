/*
 * Tells the user that a login method is blocked and counts down the time left. The seconds come
 * from the parent, which keeps the countdown running. The dialog asks to be closed when the user
 * dismisses it or when a countdown it has seen running reaches zero.
 */
import { ChangeDetectionStrategy, Component, computed, effect, input, output } from '@angular/core';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';

/** Says how long the server takes no further login request. */
@Component({
  selector: 'app-spam-protection',
  imports: [DIALOG_PARTS],
  template: `
    <app-modal [width]="508" [centerVertically]="true" (close)="close.emit()">
      <app-modal-head>{{ 'login.loginForm.error.spamProtection.title' | translate }}</app-modal-head>
      <app-modal-content>
        <p>{{ 'login.loginForm.error.spamProtection.desc1.' + method() | translate }}</p>
        <p>{{ 'login.loginForm.error.spamProtection.desc2' | translate }}</p>
        @if (secondsLeft()) {
          <b>{{ 'login.loginForm.error.spamProtection.desc3' | translate: { time: time() } }}</b>
        }
      </app-modal-content>
      <app-modal-footer
        ><app-button
          type="button"
          buttonType="containedButton"
          text="globalError.action.Ok"
          (clicked)="close.emit()"
      /></app-modal-footer>
    </app-modal>
  `,
  styles: 'b { display: block; margin-block-start: var(--space-4); }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SpamProtectionComponent {
  readonly method = input.required<'email' | 'device'>();
  readonly secondsLeft = input.required<number>();
  readonly close = output<void>();

  /**
   * Reads the seconds as a time since the epoch and cuts minutes and seconds out of the ISO text:
   * 75 gives 1970-01-01T00:01:15.000Z, and characters 14 to 18 are 01:15.
   */
  protected readonly time = computed(() => new Date(this.secondsLeft() * 1000).toISOString().slice(14, 19));

  constructor() {
    // Remembers that the countdown was above zero at least once. Without it, a dialog opened with
    // zero seconds would close before it could be read.
    let wasRunning = false;
    effect(() => {
      if (this.secondsLeft()) wasRunning = true;
      else if (wasRunning) this.close.emit();
    });
  }
}
