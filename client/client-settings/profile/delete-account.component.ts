import { ChangeDetectionStrategy, Component, inject, signal } from '@angular/core';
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
      description="dashboard.settings.profileInfo.delete.description"
    >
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
            type="button"
            class="danger"
            text="dashboard.settings.profileInfo.delete.delete"
            buttonType="containedButton"
            [disabled]="!password()"
            [loading]="isDeleting()"
            (clicked)="deleteAccount()"
          />
        }
      </div>
    </app-card>
  `,
  styleUrl: '../controls.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class DeleteAccountComponent {
  private readonly account = inject(AccountService);
  private readonly own = inject(OwnAccountService);
  private readonly router = inject(Router);
  private readonly dialogs = injectDialogs();

  protected readonly password = signal('');
  protected readonly confirmDeletion = signal<boolean | null | undefined>(false);
  protected readonly isDeleting = signal(false);
  protected readonly error = signal<string | null>(null);
  private readonly memberships = toSignal(inject(CompanyService).companyMember(false));

  protected async deleteAccount(): Promise<void> {
    if (!(await this.isMeantForAllCompanies())) return;
    this.isDeleting.set(true);
    this.error.set(null);
    const refusal = await this.own.checkPassword(this.password(), 'dashboard.chats.chat.wrongPasswordNotice');
    if (refusal) this.error.set(refusal);
    else if ((await firstValueFrom(this.account.delete())) === true)
      await this.router.navigateByUrl('/logout', { info: 'accountDeleted' });
    else this.error.set(`${TEXTS}failed`);
    this.isDeleting.set(false);
  }

  /** Only somebody who is known to be in a single organisation is not asked. */
  private async isMeantForAllCompanies(): Promise<boolean> {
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
