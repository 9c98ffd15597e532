import { ChangeDetectionStrategy, Component, computed, effect, input, output } from '@angular/core';
import { ButtonEnum } from '@kit/button/button-styles';
import { ButtonComponent } from '@kit/button/button.component';
import {
  ModalContentComponent,
  ModalFooterComponent,
  ModalHeadComponent,
} from '@kit/modal/modal-slots.component';
import { ModalComponent } from '@kit/modal/modal.component';
import { TranslatePipe } from '@ngx-translate/core';

/** Says how long the server takes no further login request. */
@Component({
  selector: 'app-spam-protection',
  imports: [
    ButtonComponent,
    ModalComponent,
    ModalContentComponent,
    ModalFooterComponent,
    ModalHeadComponent,
    TranslatePipe,
  ],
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
          [buttonType]="dialogLooks.ContainedButton"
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

  protected readonly dialogLooks = ButtonEnum;
  protected readonly time = computed(() => new Date(this.secondsLeft() * 1000).toISOString().slice(14, 19));

  constructor() {
    let wasRunning = false;
    effect(() => {
      if (this.secondsLeft()) wasRunning = true;
      else if (wasRunning) this.close.emit();
    });
  }
}
