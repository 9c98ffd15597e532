import { ChangeDetectionStrategy, Component, DestroyRef, inject, input, output, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { ManageService } from '@api/manage/manage.service';
import type { User } from '@core/models/people/user';
import { ButtonEnum } from '@kit/button/button-styles';
import { ButtonComponent } from '@kit/button/button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import {
  ModalContentComponent,
  ModalFooterComponent,
  ModalHeadComponent,
} from '@kit/modal/modal-slots.component';
import { ModalComponent } from '@kit/modal/modal.component';
import { AlertComponent } from '@kit/panels/alert.component';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';

const EXPLAINED_REFUSALS = ['emailaddress_domain_error', 'email_not_valid', 'email_address_in_use'];

/** Mails a member who has not registered yet their key. Closes with true once it is sent. */
@Component({
  selector: 'app-invite-email',
  imports: [
    AlertComponent,
    ButtonComponent,
    FocusOnInitDirective,
    FormsModule,
    LabelInputComponent,
    ModalComponent,
    ModalContentComponent,
    ModalFooterComponent,
    ModalHeadComponent,
    TranslatePipe,
  ],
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
          @if (emailInviteError()) {
            <app-alert type="danger">{{ emailInviteError() | translate }}</app-alert>
          }
        </div>
      </app-modal-content>
      <app-modal-footer>
        <app-button
          text="dashboard.chats.sidebar.userSettings.modal.registrationEmail.cancel"
          [buttonType]="looks.TextButton"
          (clicked)="closed.emit(false)"
        />
        <app-button
          text="dashboard.chats.sidebar.userSettings.modal.registrationEmail.confirm"
          [buttonType]="looks.ContainedButton"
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
  readonly closed = output<boolean>();
  private readonly manage = inject(ManageService);
  private readonly lifetime = inject(DestroyRef);

  protected readonly looks = ButtonEnum;
  protected readonly userEmailInput = signal('');
  protected readonly emailInviteError = signal('');
  protected readonly isSending = signal(false);

  protected async resendRegistrationEmail(): Promise<void> {
    if (this.isSending()) return;
    if (!this.userEmailInput()) return this.closed.emit(false);
    this.isSending.set(true);
    const answer = await firstValueFrom(this.manage.sendEmailInvite(this.user().id, this.userEmailInput()));
    this.isSending.set(false);
    if (this.lifetime.destroyed) return;
    if (answer === true) return this.closed.emit(true);
    const code = EXPLAINED_REFUSALS.find((each) => each === answer.shortMessage) ?? 'other';
    this.emailInviteError.set(`dashboard.chats.sidebar.userSettings.modal.registrationEmail.error.${code}`);
  }
}
