/*
 * Lists the registration keys of the active organisation and lets the user delete them. The active
 * company's id selects which keys are requested, and each loaded key is paired with its remaining
 * time for the cards. Deleting runs inside a confirmation dialog, after which the list is loaded
 * again instead of being edited locally. The page is tied to the permission to create users by
 * link and is left without it.
 */
import { ChangeDetectionStrategy, Component, computed, inject, signal } from '@angular/core';
import { UsersService } from '@api/users/users.service';
import { RegisterLink } from '@core/models/company/register-link';
import { ApiError } from '@core/request/api-error';
import { selectActiveCompanyId } from '@core/store/companies';
import { selectPermissions } from '@core/store/permissions';
import { ButtonComponent } from '@kit/button/button.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { IconComponent } from '@kit/icon/icon.component';
import { loadedList } from '@kit/lists/loaded-list';
import { injectDialogs } from '@kit/modal/dialogs';
import { FullscreenModalComponent } from '@kit/modal/fullscreen-modal.component';
import { CardComponent } from '@kit/panels/card.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { RoleNamePipe } from '@widgets/role-picker/role-name.pipe';
import { firstValueFrom } from 'rxjs';
import { AddButtonComponent } from '@kit/settings/add-button.component';
import { keyRemaining } from '../days-remaining';
import { leaveUnless } from '../leave-unless';
import { CreateLinkModalComponent } from './create-link-modal.component';

/** The keys with which people register into the active organisation. */
@Component({
  selector: 'app-register-token-settings',
  imports: [
    AddButtonComponent,
    ButtonComponent,
    CardComponent,
    CreateLinkModalComponent,
    FormatDatePipe,
    FullscreenModalComponent,
    IconButtonComponent,
    IconComponent,
    LoadFailedComponent,
    RoleNamePipe,
    SettingsPageComponent,
    SpinnerComponent,
    TranslatePipe,
  ],
  templateUrl: './register-token-settings.component.html',
  styleUrl: '../record-card.css',
  styles: `
    .key {
      font-family: var(--font-mono);
      user-select: all;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class RegisterTokenSettingsComponent {
  private readonly store = inject(Store);
  private readonly users = inject(UsersService);
  private readonly dialogs = injectDialogs();

  protected readonly createKeyVisible = signal(false);
  private readonly companyId = this.store.selectSignal(selectActiveCompanyId);
  /**
   * Without an active company there is no id to ask with, and null is returned in place of a
   * request.
   */
  protected readonly registerLinks = loadedList(() => {
    const id = this.companyId();
    return id ? this.users.listRegisterLink(id) : null;
  });
  /**
   * The remaining time is worked out from the expiry here, so that the template gets it together
   * with its link.
   */
  protected readonly cards = computed(() =>
    this.registerLinks.items().map((link) => ({ link, remaining: keyRemaining(link.expiry) })),
  );
  /**
   * No cards is not enough: while loading, or after a failure, the list has none either, and
   * claiming that there are no keys would be wrong.
   */
  protected readonly isEmpty = computed(
    () => !this.cards().length && !this.registerLinks.isLoading() && !this.registerLinks.hasFailed(),
  );

  constructor() {
    const permissions = this.store.selectSignal(selectPermissions);
    // Passed as a function, so that the permissions are read when the check runs and not once in
    // advance. Permissions that are still null count as missing. The same permission decides in
    // offeredSections() whether the page is listed.
    leaveUnless(() => permissions()?.createUsersByLink);
  }

  protected async openDeletekey(link: RegisterLink): Promise<void> {
    // Read before the dialog opens, so that the deletion still goes to the company of this link if
    // the active one changes meanwhile. The assertion holds because links are requested with an
    // id.
    const companyId = this.companyId()!;
    await this.dialogs.confirm({
      title: 'dashboard.settings.navigation.account.registerToken.actionMenu.deleteKey.title',
      message: 'dashboard.settings.navigation.account.registerToken.actionMenu.deleteKey.description.single',
      confirm: 'dashboard.settings.navigation.account.registerToken.actionMenu.deleteKey.deleteButton',
      danger: true,
      // Runs as part of the dialog, which gets true for success or the error itself. The list in
      // the server's answer is not used.
      action: async () => {
        const links = await firstValueFrom(this.users.deleteRegisterLink(companyId, link.id));
        return links instanceof ApiError ? links : true;
      },
    });
    // Not bound to the outcome: after a cancelled or failed deletion the list is fetched again
    // too, so it shows what the server holds.
    this.registerLinks.reload();
  }
}
