/*
 * Deletes the user's account from a form that appears when no membership forbids it. The button
 * shows up after the confirmation box is ticked and stays disabled without a password.
 * deleteAccount() then runs two questions, the password check and the request to the server in
 * that order, and stops at the first that does not pass. A failure ends up in the error signal,
 * which marks the password field and fills the notice; success leads to the logout page.
 */
import { ChangeDetectionStrategy, Component, computed, inject, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { Router } from '@angular/router';
import { AccountService } from '@api/account/account.service';
import { CompanyService } from '@api/company/company.service';
import { ButtonComponent } from '@kit/button/button.component';
import { CheckboxComponent } from '@kit/controls/checkbox.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { CardComponent } from '@kit/panels/card.component';
import { SettingNoticeComponent } from '@kit/settings/setting-notice.component';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { SessionLossesService } from '../local/session-losses.service';
import { OwnAccountService } from '../own-account.service';

const TEXTS = 'dashboard.settings.profileInfo.delete.';

/** Deletes the account, once the user has proved who they are. */
@Component({
  selector: 'app-delete-account',
  imports: [
    ButtonComponent,
    CardComponent,
    CheckboxComponent,
    FormsModule,
    LabelInputComponent,
    SettingNoticeComponent,
    TranslatePipe,
  ],
  template: `
    <app-card
      title="dashboard.settings.profileInfo.delete.title"
      [description]="obstacle() ?? 'dashboard.settings.profileInfo.delete.description'"
    >
      @if (!obstacle()) {
        <div class="stack">
          <app-label-input
            type="password"
            name="password"
            autocomplete="off"
            [label]="'dashboard.settings.profileInfo.delete.password' | translate"
            [valid]="!error()"
            [(ngModel)]="password"
          />
          <app-setting-notice [errorText]="error() ?? ''" [success]="error() ? false : null" />
          <app-checkbox
            text="dashboard.settings.profileInfo.delete.confirmation"
            [(isSelected)]="confirmDeletion"
          />
          @if (confirmDeletion()) {
            <app-button
              class="danger"
              text="dashboard.settings.profileInfo.delete.delete"
              buttonType="containedButton"
              [disabled]="!password()"
              [loading]="isDeleting()"
              (clicked)="deleteAccount()"
            />
          }
        </div>
      }
    </app-card>
  `,
  styleUrl: '../controls.css',
  providers: [SessionLossesService],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class DeleteAccountComponent {
  private readonly account = inject(AccountService);
  private readonly own = inject(OwnAccountService);
  private readonly router = inject(Router);
  private readonly dialogs = injectDialogs();
  private readonly losses = inject(SessionLossesService);

  protected readonly password = signal('');
  protected readonly confirmDeletion = signal(false);
  protected readonly isDeleting = signal(false);
  protected readonly error = signal<string | null>(null);
  /**
   * Undefined until the first answer arrives, which is why both readers test for an array before
   * they use it.
   */
  private readonly memberships = toSignal(inject(CompanyService).companyMember(false));
  /** Why the server would refuse, as a translation key. */
  protected readonly obstacle = computed(() => {
    const memberships = this.memberships();
    // As long as the memberships are unknown the form is offered, and a refusal then comes from
    // the server's answer to the request.
    if (!Array.isArray(memberships)) return null;
    // A single company without self_deletion blocks the whole deletion: with settings of true,
    // true and false the result is the notAllowed key. An empty list passes, because every() is
    // true for it.
    return memberships.every(({ settings }) => settings.self_deletion) ? null : `${TEXTS}notAllowed`;
  });

  protected async deleteAccount(): Promise<void> {
    // Both questions come before anything is sent or marked as busy, so declining either leaves
    // the page as it was. After a no to the first, the second is not asked.
    if (!(await this.isMeantForAllCompanies()) || !(await this.losses.accept())) return;
    this.isDeleting.set(true);
    this.error.set(null);
    // A wrong password yields a text, and the ?? below then skips the deletion. The request to
    // delete goes out when this is null or undefined.
    const refusal = await this.own.checkPassword(this.password(), 'dashboard.chats.chat.wrongPasswordNotice');
    const failure = refusal ?? (await this.deleteOnServer());
    if (failure) this.error.set(failure);
    else await this.router.navigateByUrl('/logout', { info: 'accountDeleted' });
    // Reached after a failure as well as after the navigation, so the button does not stay in its
    // loading state.
    this.isDeleting.set(false);
  }

  /** Null once the account is gone; otherwise the key of the text that says what went wrong. */
  private async deleteOnServer(): Promise<string | null> {
    let answer = await firstValueFrom(this.account.delete());
    // Without an answer it asks again. If the account is gone, the server says that the session has ended.
    if (answer !== true && answer.isUnanswered) answer = await firstValueFrom(this.account.delete());
    // An ended session counts as success, whether the first or the second request reports it.
    if (answer === true || answer.sessionEnded) return null;
    // The fallback key depends on the short message: 'only_manager' gives the key ending in
    // "delete.manager", anything else the one ending in "delete.failed".
    return answer.textOr(TEXTS + (answer.shortMessage === 'only_manager' ? 'manager' : 'failed'));
  }

  /** Asks, unless the user is known to belong to only one organisation. */
  private async isMeantForAllCompanies(): Promise<boolean> {
    // Exactly one known membership skips the question. With none, with two or more, or while the
    // list has not arrived, the user is asked.
    const memberships = this.memberships();
    if (Array.isArray(memberships) && memberships.length === 1) return true;
    return this.dialogs.confirm({
      title: `${TEXTS}delete.notice.title`,
      message: `${TEXTS}delete.notice`,
      confirm: `${TEXTS}delete.notice.confirm`,
      danger: true,
    });
  }
}
