/*
 * Asks for a mail address and sends the registration invitation of the member to it. The field
 * starts with the known address and can be changed before sending. `resendRegistrationEmail`
 * serves both the button and the Enter key, so it checks for itself whether it may run. A refusal
 * shows a text and leaves the dialog open for another try.
 */
import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import { FormsModule } from '@angular/forms';
import { ManageService } from '@api/manage/manage.service';
import type { User } from '@core/models/people/user';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { AlertComponent } from '@kit/panels/alert.component';
import { firstValueFrom } from 'rxjs';

/**
 * Each code here is also the ending of a text key, so a new entry needs a text of the same name.
 */
const EXPLAINED_REFUSALS = ['emailaddress_domain_error', 'email_not_valid', 'email_address_in_use'];

/** Mails a member who has not registered yet their key. Closes with true once it is sent. */
@Component({
  selector: 'app-invite-email',
  imports: [AlertComponent, DIALOG_PARTS, FocusOnInitDirective, FormsModule, LabelInputComponent],
  template: `
    <app-modal [width]="400" [allowClose]="false">
      <app-modal-head>{{
        'dashboard.chats.sidebar.userSettings.modal.registrationEmail.title' | translate
      }}</app-modal-head>
      <app-modal-content>
        <div class="stack">
          <app-label-input
            appFocusOnInit
            type="email"
            [label]="'dashboard.chats.sidebar.userSettings.modal.registrationEmail.inputHint' | translate"
            [(ngModel)]="userEmailInput"
            (enter)="resendRegistrationEmail()"
          />
          <p>
            {{ 'dashboard.chats.sidebar.userSettings.modal.registrationEmail.newKey' | translate }}
          </p>
          @if (emailInviteError()) {
            <app-alert type="danger">{{ emailInviteError() | translate }}</app-alert>
          }
        </div>
      </app-modal-content>
      <app-modal-footer>
        <app-button
          text="dashboard.chats.sidebar.userSettings.modal.registrationEmail.cancel"
          buttonType="textButton"
          (clicked)="closed.emit(false)"
        />
        <app-button
          text="dashboard.chats.sidebar.userSettings.modal.registrationEmail.confirm"
          buttonType="containedButton"
          [disabled]="!userEmailInput()"
          [loading]="isSending()"
          (clicked)="resendRegistrationEmail()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class InviteEmailComponent {
  readonly user = input.required<User>();
  /**
   * False means that nothing was sent from this dialog, through cancelling or through Enter in an
   * empty field.
   */
  readonly closed = output<boolean>();
  private readonly manage = inject(ManageService);
  private readonly lifetime = inject(DestroyRef);

  /**
   * Follows the member until the user types. A different `user` input would put that member's
   * address back in the field.
   */
  protected readonly userEmailInput = linkedSignal(() => this.user().email);
  protected readonly emailInviteError = signal('');
  protected readonly isSending = signal(false);

  protected async resendRegistrationEmail(): Promise<void> {
    // Enter does not go through the button, so its loading state alone would not stop a second
    // mail.
    if (this.isSending()) return;
    // Reached through Enter, as the button is disabled while the field is empty. It ends the
    // dialog in the same way as cancelling.
    if (!this.userEmailInput()) return this.closed.emit(false);
    this.isSending.set(true);
    const answer = await firstValueFrom(this.manage.sendEmailInvite(this.user().id, this.userEmailInput()));
    this.isSending.set(false);
    // The dialog may be gone by the time the answer arrives, and an output of a destroyed
    // component throws when it emits.
    if (this.lifetime.destroyed) return;
    // Success is exactly `true`; anything else is treated below as an error with a `shortMessage`.
    if (answer === true) return this.closed.emit(true);
    // An unlisted code becomes `other`, so the text key never ends in a code that this dialog does
    // not know. `email_not_valid`, for example, is kept as it is.
    const code = EXPLAINED_REFUSALS.find((each) => each === answer.shortMessage) ?? 'other';
    const text = `dashboard.chats.sidebar.userSettings.modal.registrationEmail.error.${code}`;
    this.emailInviteError.set(answer.textOr(text));
  }
}
