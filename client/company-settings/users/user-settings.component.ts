/*
 * Ties the users table to the user actions, the filters and the right sidebar. Row clicks put a
 * user into the store and open the sidebar, while menu and bulk choices run through UserActions,
 * whose changed$ and removed$ streams come back to followChanges(). From there the table, the user
 * count and the shown user are read anew from the server. The details are closed when the
 * organisation changes, when the shown user is removed and when the page is left.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  effect,
  inject,
  signal,
  untracked,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { CompanyService } from '@api/company/company.service';
import { PermissionsService } from '@api/company/permissions.service';
import { ManageService } from '@api/manage/manage.service';
import { Brands } from '@base/brands';
import { Company } from '@core/models/company/company';
import { User } from '@core/models/people/user';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { isNarrow } from '@core/services/current-window-width';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ActiveSidebarTypeEnum } from '@core/store/active-sidebar';
import { selectActiveCompany } from '@core/store/companies';
import { IconBaseEnum as Icon } from '@kit/icon/icon-table';
import { RightSidebarService } from '@kit/layout/right-sidebar.service';
import { loadedList } from '@kit/lists/loaded-list';
import { AddButtonComponent } from '@kit/settings/add-button.component';
import { TablePageComponent } from '@kit/settings/table-page.component';
import { TableCellDirective } from '@kit/table/table-cell.directive';
import type { TableRow } from '@kit/table/table-model';
import { TableComponent } from '@kit/table/table.component';
import { Store } from '@ngrx/store';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';
import { RoleNamePipe } from '@widgets/role-picker/role-name.pipe';
import { EMPTY, startWith, switchMap } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { TableToolsComponent } from '../table-tools.component';
import { UserTransferComponent } from '../user-import/user-transfer.component';
import { selectActiveSidebarUser, SetActiveSidebarUserAction } from './active-sidebar-user';
import { UserActions } from './user-actions';
import { filterMenus } from './user-filters';
import {
  UserSettingsTableButtons as Button,
  UserSettingsTableDataManager,
} from './user-settings-table-data-manager';
import { mayDeactivate, mayReactivate } from './user-state';
import { UserStatusComponent, UserValidityComponent } from './user-state.component';

/** The members of the administered organisation. */
@Component({
  selector: 'app-user-settings',
  imports: [
    AddButtonComponent,
    RoleNamePipe,
    TableCellDirective,
    TableComponent,
    TablePageComponent,
    TableToolsComponent,
    TranslatePipe,
    UserStatusComponent,
    UserTransferComponent,
    UserValidityComponent,
  ],
  templateUrl: './user-settings.component.html',
  styleUrl: './user-settings.component.css',
  providers: [UserActions],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserSettingsComponent {
  protected readonly admin = inject(CompanySettingsService);
  protected readonly actions = inject(UserActions);
  protected readonly isPhone = inject(BrowserSupportService).isMobileBrowser;
  protected readonly isNarrow = isNarrow;
  private readonly manage = inject(ManageService);
  private readonly companyApi = inject(CompanyService);
  private readonly permissionsApi = inject(PermissionsService);
  private readonly store = inject(Store);
  private readonly sidebar = inject(RightSidebarService);
  private readonly translations = inject(TranslateService);
  private readonly edition = inject(TolvarinService).appType;
  /**
   * Read once for the life of the page; the table and the requests below all use this value.
   */
  private readonly companyId = this.admin.companyId();

  /**
   * The permissions are passed as a function and the label is translated on each call, so rows
   * follow changes in both. A row's single user is wrapped in an array because the actions take a
   * list, as they do for the bulk choices.
   */
  protected readonly table = new UserSettingsTableDataManager(
    {
      companyId: this.companyId,
      permissions: this.admin.permissions,
      createdLabel: () =>
        this.translations.instant('dashboard.companySettings.user.tablehead.created') as string,
      view: (user) => this.viewUserDetail(user),
      run: (button, user) => this.actions.run(button, [user]),
    },
    this.manage,
  );
  protected readonly selectedUsers = signal<User[]>([]);
  protected readonly showLess = signal(false);
  protected readonly showFilter = signal(false);
  private readonly sidebarUser = this.store.selectSignal(selectActiveSidebarUser);
  private readonly activeCompany = this.store.selectSignal(selectActiveCompany);
  /**
   * Roles and groups serve the filter menus alone, so neither is requested until the filter is
   * shown.
   */
  private readonly roles = loadedList(() =>
    this.showFilter() ? this.permissionsApi.get(this.companyId) : null,
  );
  private readonly groups = loadedList(() =>
    this.showFilter() ? this.manage.listGroups(this.companyId) : null,
  );

  /**
   * Computed again when either list arrives, so the menus with fixed options can be there before
   * roles and groups are.
   */
  protected readonly filtersList = computed(() =>
    filterMenus(this.roles.items(), this.groups.items(), this.edition),
  );
  /**
   * Takes both the organisation's setting and the administrator's own permission; one without the
   * other is not enough.
   */
  protected readonly mayCreate = computed(
    () =>
      this.admin.selectedCompany().settings.manual_account_creation && this.admin.permissions().adminAddUsers,
  );
  protected readonly mayFilter = computed(() => {
    const { roles } = this.admin.selectedCompany();
    // All three conditions must hold to withhold the filter, so a second role brings it back. The
    // length is tested first, which keeps roles[0] from being read on an empty list.
    return !(this.edition === Brands.Marbelon && roles.length === 1 && roles[0].name === '{{inviter}}');
  });
  /**
   * The list is computed again for each selection, and the callbacks hold the users of that
   * selection, so an action runs on those it was offered for.
   */
  protected readonly bulkActions = computed(() => {
    const users = this.selectedUsers();
    const action = (icon: Icon, displayString: string, id: Button) => ({
      id,
      icon,
      displayString,
      callbackFn: () => this.actions.run(id, users),
    });
    // Deactivating and reactivating are offered when they suit every selected user, so a mixed
    // selection can get neither. For an empty selection every() is true, which puts both in the
    // list.
    return [
      action(Icon.Calendar, 'dashboard.companySettings.user.context.edit.validity', Button.Calendar),
      action(Icon.Tag, 'dashboard.companySettings.user.context.edit.roles', Button.EditRoles),
      action(Icon.Group, 'dashboard.companySettings.user.context.edit.contactgroups', Button.ContactGroups),
      action(
        Icon.File,
        'dashboard.companySettings.user.context.registration.title',
        Button.GenerateRegistrationDocument,
      ),
      action(Icon.Info, 'dashboard.companySettings.user.context.userAttributes.title', Button.EditAttributes),
      ...(users.every(mayDeactivate)
        ? [
            action(
              Icon.Logout,
              'dashboard.companySettings.user.states.deactivate.plural',
              Button.DeactivateUser,
            ),
          ]
        : []),
      ...(users.every(mayReactivate)
        ? [
            action(
              Icon.Logout,
              'dashboard.companySettings.user.states.reactivate.plural',
              Button.ReactivateUser,
            ),
          ]
        : []),
      action(Icon.Delete, 'dashboard.companySettings.user.context.remove.title', Button.Delete),
    ];
  });

  constructor() {
    // Must be called from the constructor, as takeUntilDestroyed() without an argument needs an
    // injection context.
    this.followChanges();
    // Narrowed to the id so that a renewed company object with the same id does not close the
    // details.
    const activeId = computed(() => this.activeCompany()?.id);
    // The two bare reads make the effect run again when the active company changes or a switch
    // begins or ends. It also runs once at the start, clearing details left from before.
    effect(() => {
      activeId();
      this.admin.isSwitching();
      // Closing reads the sidebar's type. If that were tracked, opening the details would run this
      // effect again and close them at once.
      untracked(() => this.closeUserDetails());
    });
    // The store and the sidebar outlive this component, so the shown user has to be cleared by
    // hand.
    inject(DestroyRef).onDestroy(() => {
      this.table.destroy();
      this.closeUserDetails();
    });
  }

  protected select(rows: TableRow<User>[]): void {
    this.selectedUsers.set(rows.map(({ data }) => data));
  }

  /** Table, count and sidebar all show what the server says after a change. */
  private followChanges(): void {
    const { changed$, removed$ } = this.actions;
    // Each subscriber gets a first value at once, so the same path serves the initial load and
    // later changes.
    const load$ = changed$.pipe(startWith(undefined));
    load$.pipe(takeUntilDestroyed()).subscribe(() => this.table.initialize(true));
    // A new change drops the request still under way, so an older answer cannot overwrite a newer
    // count.
    load$
      .pipe(
        switchMap(() => this.companyApi.info(this.companyId)),
        takeUntilDestroyed(),
      )
      .subscribe((company) => {
        // A failed request leaves the count as it was. The number of created users is taken unless
        // it is 0: created 12 and active 9 give 12, created 0 and active 9 give 9.
        if (company instanceof Company)
          this.admin.setCompanyUserCount(company, company.users.created || company.users.active);
      });
    removed$.pipe(takeUntilDestroyed()).subscribe((ids) => {
      // Someone else's removal leaves the details open, and with no user shown no id matches.
      if (ids.some((id) => id === this.sidebarUser()?.id)) this.closeUserDetails();
    });
    // Starts from changed$ rather than load$, since the details need no refresh when the page
    // opens.
    changed$
      .pipe(
        switchMap(() => {
          const shown = this.sidebarUser();
          // With nothing shown, EMPTY completes without a value, and switchMap has still dropped
          // an earlier request.
          return shown ? this.manage.getUser(this.companyId, shown.id) : EMPTY;
        }),
        takeUntilDestroyed(),
      )
      .subscribe((user) => {
        // Compared again on arrival, because another user may have been opened or the details
        // closed meanwhile; the late answer would bring the former user back.
        if (user instanceof User && user.id === this.sidebarUser()?.id)
          this.store.dispatch(new SetActiveSidebarUserAction(user));
      });
  }

  private viewUserDetail(user: User): void {
    // While several users are selected, a click on a row leaves the sidebar as it is.
    if (this.selectedUsers().length > 1) return;
    // The user is put into the store before the sidebar opens, so that the panel finds its user
    // from the start.
    this.store.dispatch(new SetActiveSidebarUserAction(user));
    this.sidebar.open(ActiveSidebarTypeEnum.UserInfo);
  }

  private closeUserDetails(): void {
    this.store.dispatch(new SetActiveSidebarUserAction(null));
    // The sidebar may be showing something else by now, and such a panel must stay open.
    if (this.sidebar.activeSidebarType() === ActiveSidebarTypeEnum.UserInfo)
      this.sidebar.setActiveSidebarType(null);
  }
}
