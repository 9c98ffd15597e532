/*
 * Turns a chosen button and a list of members into the matching dialog, request or print job.
 * Choices arrive through run, either called directly or fed by the streams of the company settings
 * service, which name one user each. Dialog components are imported when first needed. Changes are
 * announced on a subject shared with that service, and removals additionally on a subject with the
 * ids. Methods that open a dialog wait for its result before they announce anything, unless the
 * dialog reports changes through a callback while it is open.
 */
import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { ManageService } from '@api/manage/manage.service';
import { DialogMessageKind } from '@core/dialogs/dialog-message';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { User } from '@core/models/people/user';
import { TolvarinService } from '@core/session/tolvarin.service';
import { injectDialogs } from '@kit/modal/dialogs';
import { PrintService } from '@kit/print/print.service';
import { firstValueFrom, Subject } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import type { WhatToEdit } from './dialogs/edit-multiple-user.component';
import { changeAll, idsOf, isGone, OUTDATED } from './user-changes';
import { UserSettingsTableButtons as Button } from './user-settings-table-data-manager';

/** What the users page does to one or several members. The page provides it, and its dialogs close with the page. */
@Injectable()
export class UserActions {
  private readonly admin = inject(CompanySettingsService);
  private readonly manage = inject(ManageService);
  private readonly session = inject(TolvarinService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly print = inject(PrintService);
  private readonly router = inject(Router);
  private readonly dialogs = injectDialogs();
  private readonly companyId = this.admin.companyId();

  /**
   * This is the service's own subject, not a copy, so a dialog that emits on the service, as the
   * one for removal does after some failures, reaches the same subscribers.
   */
  readonly changed$ = this.admin.usersChanged$;
  /**
   * Emits the ids after a confirmed removal, just before changed$ fires.
   */
  readonly removed$ = new Subject<number[]>();

  constructor() {
    const { admin } = this;
    const requests = [
      [admin.openEditUserModal, Button.EditUser],
      [admin.openUserRegistration, Button.GenerateRegistrationDocument],
      [admin.openUserDevices, Button.ShowDevice],
      [admin.openDeactivateUserModal, Button.DeactivateUser],
      [admin.openReacitvateUserModal, Button.ReactivateUser],
      [admin.openRemoveUserModal, Button.Delete],
    ] as const;
    // Called without an argument, takeUntilDestroyed needs an injection context, so these
    // subscriptions have to be made in the constructor. They end when this provider is destroyed.
    for (const [request$, button] of requests)
      request$.pipe(takeUntilDestroyed()).subscribe((user) => this.run(button, [user]));
  }

  /** The form, the devices and the second factor are for one user at a time. */
  run(button: Button, users: User[]): void {
    // The Record type demands an entry for every button, so a new button without an action does
    // not compile. The entries are functions, so building the table runs none of them.
    const actions: Record<Button, () => Promise<unknown>> = {
      [Button.EditUser]: () => this.openForm(users[0]),
      [Button.Calendar]: () => this.edit('userValidity', users),
      [Button.EditRoles]: () => this.edit('userRoles', users),
      [Button.ContactGroups]: () => this.edit('userGroups', users),
      [Button.GenerateRegistrationDocument]: () => this.print.printUsersRegistration(users),
      [Button.EditAttributes]: () => this.editAttributes(users),
      [Button.ShowDevice]: () => this.showDevices(users[0]),
      [Button.ReactivateUser]: () => this.setActive(users, true),
      [Button.DeactivateUser]: () => this.setActive(users, false),
      [Button.Delete]: () => this.remove(users),
      [Button.ResetTotp]: () => this.resetTotp(users[0]),
    };
    // An empty selection does nothing. This check also protects the entries that use users[0], and
    // setActive, which reads the first user's name.
    if (users.length) void actions[button]();
  }

  create(): void {
    const { maxUsers, users } = this.admin.selectedCompany();
    // A maxUsers of null means no limit. With a limit of 10, 9 created users still open the form
    // and 10 bring up the notice.
    if (maxUsers !== null && users.created >= maxUsers) this.showUserLimit();
    else void this.openForm(new User());
  }

  showUserLimit(): void {
    void this.dialogs.open(() => import('./dialogs/user-limit.component').then((m) => m.UserLimitComponent));
  }

  /**
   * Serves both editing and creating; for the latter, create passes a fresh User.
   */
  private async openForm(user: User): Promise<void> {
    await this.dialogs.open(() => import('./user-form.component').then((m) => m.UserFormComponent), {
      user,
      // The form can report changes while it stays open, so the list does not have to wait for it
      // to close.
      onChange: () => this.changed$.next(),
      // Hands the form the same removal as the menu, including the refusal for one's own account,
      // and resolves to whether the member was removed.
      remove: () => this.remove([user]),
    });
  }

  private async edit(whatToEdit: WhatToEdit, selectedUsers: User[]): Promise<void> {
    await this.dialogs.open(
      () => import('./dialogs/edit-multiple-user.component').then((m) => m.EditMultipleUserComponent),
      {
        whatToEdit,
        selectedUsers,
        onChange: () => this.changed$.next(),
      },
    );
  }

  private async editAttributes(users: User[]): Promise<void> {
    const load = () =>
      import('../user-infos/edit-multiple-user-attributes.component').then(
        (m) => m.EditMultipleUserAttributesComponent,
      );
    // Here the dialog's result decides: closing it without a truthy value leaves the list as it
    // is.
    if (await this.dialogs.open(load, { users })) this.changed$.next();
  }

  private async showDevices(user: User): Promise<void> {
    await this.dialogs.open(
      () => import('./dialogs/user-devices.component').then((m) => m.UserDevicesComponent),
      {
        user,
      },
    );
  }

  private async setActive(users: User[], isActive: boolean): Promise<void> {
    const texts = `dashboard.companySettings.user.context.${isActive ? 'activate' : 'deactivate'}` as const;
    // The name of the ManageService method to call; both take the company and the ids, so one
    // action serves both directions.
    const change = isActive ? 'activateUser' : 'deactivateUser';
    await this.dialogs.confirm({
      title: `dashboard.companySettings.user.states.${isActive ? 'reactivate' : 'deactivate'}`,
      message: users.length > 1 ? `${texts}.warning.plural` : `${texts}.warning.description`,
      parameters: { userName: users[0].name, usersLength: users.length },
      confirm: `${texts}.warning.continue`,
      danger: !isActive,
      action: async () => {
        const answer = await changeAll(this.manage, this.companyId, idsOf(users), (ids) =>
          firstValueFrom(this.manage[change](this.companyId, ids)),
        );
        // Announced whatever the answer is, because a refusal can mean that the selected members
        // changed elsewhere, and a lost answer can hide a change that was made.
        this.changed$.next();
        return answer;
      },
      // A vanished selection gets the text about the outdated list in both directions; other
      // failures have a specific text only for deactivation.
      failure: (answer) => {
        if (isGone(answer)) return OUTDATED;
        return isActive
          ? 'globalError.RequestFailed.title'
          : 'dashboard.companySettings.user.context.deactivate.failed';
      },
    });
  }

  private async remove(users: User[]): Promise<boolean> {
    // One's own account blocks the whole selection: if it is among five selected members, none of
    // the five is removed. Without userInfo the comparison is with undefined, which matches no
    // numeric id.
    if (users.some(({ id }) => id === this.session.userInfo?.id)) {
      // Not awaited, so the caller gets its false at once and does not wait for the notice to be
      // closed.
      void this.refuseOwnRemoval();
      return false;
    }
    const load = () => import('./dialogs/remove-users.component').then((m) => m.RemoveUsersComponent);
    if (!(await this.dialogs.open(load, { users }))) return false;
    // Contains all selected ids, also those that someone else had removed before, since changeAll
    // counts the removal of the remaining ones as success.
    this.removed$.next(idsOf(users));
    this.changed$.next();
    return true;
  }

  private async refuseOwnRemoval(): Promise<void> {
    const texts = 'globalError.userSettingsComponent.cantRemoveYourself';
    await this.messages.showNotice(DialogMessageKind.warning, `${texts}.title`, `${texts}.message`);
    console.log(
      '[INFO]UserSettingsComponent.removeUser() The user tried to remove himself from the company and got informed that this is not possible.',
    );
  }

  private async resetTotp(user: User): Promise<void> {
    // The reset dialog demands a token or recovery code of the administrator, so it is of use only
    // to someone whose own second factor is active. Others are offered the way to their security
    // settings instead.
    if (this.session.userInfo?.totpActive) {
      const load = () => import('./dialogs/reset-totp.component').then((m) => m.ResetTotpComponent);
      if (await this.dialogs.open(load, { user })) this.changed$.next();
      return;
    }
    const wantsSetup = await this.dialogs.confirm({
      title: 'dashboard.companySettings.user.context.resetTotp.title',
      message: 'dashboard.companySettings.user.context.resetTotp.redirect.description',
      confirm: 'dashboard.companySettings.user.context.resetTotp.redirect.button',
    });
    if (wantsSetup) await this.router.navigateByUrl('/client-settings/security');
  }
}
