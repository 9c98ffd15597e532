/*
 * Shows one member, taken from the store, in one of several views. The chosen view decides which
 * list is fetched: groups, attributes and the key each have a request that runs while their view
 * is open, and shownList hands the current one to the template. Changes to groups update the list
 * in place or load it again, and an invitation tells the rest of the settings through
 * usersChanged$.
 */
import { ChangeDetectionStrategy, Component, computed, inject, linkedSignal, output } from '@angular/core';
import { ManageService } from '@api/manage/manage.service';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { injectCopy } from '@core/dialogs/inject-copy';
import { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { ButtonComponent } from '@kit/button/button.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { ElementInitDirective } from '@kit/directives/element-init.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { ListItemComponent, ListItemValueComponent } from '@kit/lists/list-item.component';
import { loadedList } from '@kit/lists/loaded-list';
import { MenuItemComponent } from '@kit/menu/menu-item.component';
import { MenuComponent } from '@kit/menu/menu.component';
import { MenuDirective } from '@kit/menu/menu.directive';
import { injectDialogs } from '@kit/modal/dialogs';
import { AsideTitleComponent } from '@kit/panels/aside-title.component';
import { AsideComponent } from '@kit/panels/aside.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { RoleNamePipe } from '@widgets/role-picker/role-name.pipe';
import { firstValueFrom, map, type Observable, of } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { selectActiveSidebarUser } from './active-sidebar-user';
import { mayDeactivate, mayReactivate } from './user-state';
import { UserStatusComponent, UserValidityComponent } from './user-state.component';

const titles = {
  info: 'dashboard.chats.sidebar.userSettings.head.information',
  roles: 'dashboard.chats.sidebar.userSettings.head.role',
  groups: 'dashboard.chats.sidebar.userSettings.userGroups',
  attributes: 'dashboard.chats.sidebar.userSettings.userInfos',
  key: 'dashboard.chats.sidebar.userSettings.head.key',
};
/**
 * The views are the keys of titles, so a new view needs a title there and an entry in shownList.
 */
type View = keyof typeof titles;

const KEY_TEXTS = 'dashboard.chats.sidebar.userSettings.key';

/** The right sidebar's panel for one member of the administered organisation. */
@Component({
  selector: 'app-user-info',
  imports: [
    AsideComponent,
    AsideTitleComponent,
    ButtonComponent,
    ElementInitDirective,
    FormatDatePipe,
    IconButtonComponent,
    IconComponent,
    ListItemComponent,
    ListItemValueComponent,
    LoadFailedComponent,
    MenuComponent,
    MenuDirective,
    MenuItemComponent,
    ProfileImageComponent,
    RoleNamePipe,
    SpinnerComponent,
    TranslatePipe,
    UserStatusComponent,
    UserValidityComponent,
  ],
  templateUrl: './user-info.component.html',
  styleUrl: './user-info.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserInfoComponent {
  readonly onClose = output<void>();
  protected readonly admin = inject(CompanySettingsService);
  private readonly manage = inject(ManageService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly dialogs = injectDialogs();
  protected readonly copy = injectCopy(`${KEY_TEXTS}.copied`, `${KEY_TEXTS}.copyFailed`);

  protected readonly titles = titles;
  /**
   * The imported functions are put on the instance because a template can reach members of its
   * component, not imports of the module.
   */
  protected readonly mayDeactivate = mayDeactivate;
  protected readonly mayReactivate = mayReactivate;
  protected readonly user = inject(Store).selectSignal(selectActiveSidebarUser);
  /** An open view stays for the next user, unless they have no key. */
  protected readonly view = linkedSignal<User | null, View>({
    source: this.user,
    // Runs for each new user object, also a renewed one of the same member. With "key" open, an
    // active user brings the panel back to "info", while "groups" stays "groups". The first run
    // has no former value and gives "info".
    computation: (user, former) =>
      !former || (former.value === 'key' && user?.active) ? 'info' : former.value,
  });
  protected readonly groups = this.listFor('groups', (companyId, { id }) =>
    this.manage.listGroupsByUser(companyId, [id], { idsOnly: false }),
  );
  protected readonly userAttributes = this.listFor('attributes', (companyId, { id }) =>
    this.manage.listUserAttributes(companyId, id),
  );
  /**
   * A key already on the user is wrapped as a list of one, without a request. Otherwise the user
   * is fetched and the key taken from the answer; an ApiError is passed on as it is, so the list
   * can tell failure from success.
   */
  protected readonly registerKey = this.listFor('key', (companyId, { id, key }) =>
    key
      ? of([key])
      : this.manage.getUser(companyId, id).pipe(map((user) => (user instanceof User ? [user.key] : user))),
  );
  /**
   * Null marks the views that have no list to wait for.
   */
  protected readonly shownList = computed(
    () =>
      ({
        info: null,
        roles: null,
        groups: this.groups,
        attributes: this.userAttributes,
        key: this.registerKey,
      })[this.view()],
  );
  /** After a change the new view takes the focus, as the control that was pressed has gone with the old one. */
  protected hasChangedView = false;

  protected show(view: View): void {
    this.hasChangedView = true;
    this.view.set(view);
  }

  /**
   * Takes the user as a parameter because the panel may show someone else by the time the answer
   * arrives.
   */
  protected async removeFromGroup(user: User, groupId: number): Promise<void> {
    const answer = await firstValueFrom(
      this.manage.removeUsersFromGroup(this.admin.companyId(), groupId, [user.id]),
    );
    if (answer instanceof ApiError) {
      this.messages.showToastFailure(answer);
      // Without an answer the removal may still have happened, so the list is read again. After a
      // clear refusal it is unchanged and can stay.
      if (answer.isUnanswered) this.groups.reload();
    } else if (user.id === this.user()?.id)
      this.groups.items.update((groups) => groups.filter(({ id }) => id !== groupId));
  }

  /**
   * Opens the dialog for editing several users with a list of one.
   */
  protected editGroups(user: User): void {
    void this.dialogs.open(
      () => import('./dialogs/edit-multiple-user.component').then((m) => m.EditMultipleUserComponent),
      {
        whatToEdit: 'userGroups',
        selectedUsers: [user],
        // The dialog does not hand back the new groups here, so they are read from the server.
        onChange: () => this.groups.reload(),
      },
    );
  }

  /**
   * The dialog's code is loaded on opening through the dynamic import. Closing it without a truthy
   * result announces no change.
   */
  protected async invite(user: User): Promise<void> {
    const load = () => import('./dialogs/invite-email.component').then((m) => m.InviteEmailComponent);
    // The mail may bring a new key.
    if (await this.dialogs.open(load, { user })) this.admin.usersChanged$.next();
  }

  /** What one view shows; it is emptied and fetched anew for each user. */
  private listFor<T>(view: View, request: (companyId: number, user: User) => Observable<T[] | ApiError>) {
    // The user, the view and the organisation are read inside the callback, so a change of one of
    // them asks again. The calls above are field initialisers and stand below user and view, which
    // must exist before the callback runs.
    return loadedList(() => {
      const user = this.user();
      // The test of the view spares requests for lists that are not on show: opening "groups"
      // fetches neither attributes nor the key.
      return user && this.view() === view ? request(this.admin.companyId(), user) : null;
    });
  }
}
