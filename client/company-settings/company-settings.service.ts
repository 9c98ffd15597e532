import { computed, inject, Injectable, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { CompanySummary } from '@api/company/company-records';
import { CompanyService } from '@api/company/company.service';
import { ManageService } from '@api/manage/manage.service';
import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import { Company, CompanySettings } from '@core/models/company/company';
import { Permissions } from '@core/models/company/permissions';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { queryUntil } from '@core/request/query';
import { TolvarinService } from '@core/session/tolvarin.service';
import {
  CompanyAction,
  CompanyActionType,
  selectActiveCompany,
  selectCompanies,
} from '@core/store/companies';
import { Store } from '@ngrx/store';
import type { AdministeredCompany } from '@widgets/role-picker/administered-company';
import { BehaviorSubject, firstValueFrom, map, type Observable, Subject } from 'rxjs';
import { mayOpen } from './pages';

const AREA = '/company-settings';

const changed = (company: Company, changes: Partial<Company>): Company =>
  Object.assign(new Company(), company, changes);

const isRefused = (answer: unknown): boolean =>
  answer instanceof ApiError && answer.shortMessage === 'no_permission';

const withRights = (company: Company, permissions: Permissions): Company =>
  changed(company, { permissions, hasAdminPermission: permissions.hasAdminPermissions() });

/**
 * The organisation that the administrator works on, which need not be the active one, and their rights in it. The
 * frame builds its page anew for each organisation: within one page the selected id never changes.
 */
@Injectable({ providedIn: 'root' })
export class CompanySettingsService implements AdministeredCompany {
  private readonly store = inject(Store);
  private readonly router = inject(Router);
  private readonly session = inject(TolvarinService);
  private readonly companyApi = inject(CompanyService);
  private readonly manage = inject(ManageService);
  private readonly messages = inject(GlobalDialogMessageService);

  private readonly selected = new BehaviorSubject(new Company());
  private readonly listed = signal<readonly (Company | CompanySummary)[]>([]);
  private readonly awaited = signal<number | null>(null);
  private readonly activeCompany = this.store.selectSignal(selectActiveCompany);
  private readonly memberships = this.store.selectSignal(selectCompanies);
  private readonly replaced$ = new Subject<void>();
  private newestSelection = 0;
  private newestList = 0;

  readonly selectedCompany$ = this.selected.asObservable();
  readonly permissions$ = this.selected.pipe(map(({ permissions }) => permissions));
  readonly selectedCompany = toSignal(this.selected, { requireSync: true });
  readonly companyId = computed(() => this.selectedCompany().id);
  readonly permissions = computed(() => this.selectedCompany().permissions);
  /** What the selector offers. */
  readonly companies = this.listed.asReadonly();
  /** The organisation that is being selected, until its rights have arrived. */
  readonly awaitedId = this.awaited.asReadonly();
  /** The selector names another organisation already, while the page still shows the former one. */
  readonly isSwitching = computed(() => (this.awaited() ?? this.companyId()) !== this.companyId());

  // The right sidebar's user panel asks the users page for its dialogs.
  readonly openUserRegistration = new Subject<User>();
  readonly openUserDevices = new Subject<User>();
  readonly openEditUserModal = new Subject<User>();
  readonly openDeactivateUserModal = new Subject<User>();
  readonly openReacitvateUserModal = new Subject<User>();
  readonly openRemoveUserModal = new Subject<User>();
  /** The administrator has left the area. */
  readonly left$ = new Subject<void>();
  /** Members have changed on the server, or may have: the users page loads them again. */
  readonly usersChanged$ = new Subject<void>();

  /** Every visit starts with the active organisation. */
  startVisit(): void {
    const active = this.activeCompany();
    if (!active) return;
    this.selected.next(active);
    void this.setSelectedCompany(active);
    void this.loadCompanies();
  }

  /** Drops the requests of the visit. */
  endVisit(): void {
    this.newestSelection++;
    this.awaited.set(null);
    this.replaced$.next();
    this.left$.next();
  }

  mayOpen(path: string | undefined): boolean {
    return mayOpen(path, this.selectedCompany(), this.session.appType);
  }

  /** Whether the rights open the page that is shown. */
  checkPermissions(): boolean {
    return !this.isInside() || this.mayOpen(this.router.url.split(/[/?;(#]/)[2]);
  }

  /** Without an entry, the first of the list. The newest selection wins; after a failure the former one stays. */
  async setSelectedCompany(entry: Company | CompanySummary | null | undefined): Promise<void> {
    const id = (entry ?? this.companies().at(0))?.id;
    if (!id) return;
    const request = ++this.newestSelection;
    this.replaced$.next();
    const query = queryUntil(this.replaced$);
    this.awaited.set(id);
    const [company, answer] = await Promise.all([
      entry instanceof Company ? entry : query(this.companyApi.info(id)),
      query(this.manage.getUsersPermissions(id)),
    ]);
    if (request !== this.newestSelection) return;
    this.awaited.set(null);
    if (isRefused(company)) return this.leave('/chats');
    // The user has lost their rights in the organisation that they are looking at.
    const rights = isRefused(answer) && id === this.companyId() ? new Permissions() : answer;
    if (company instanceof ApiError || rights instanceof ApiError) {
      if (id !== this.companyId()) this.messages.showToastError(GlobalErrorKey.GeneralRequestError);
      return;
    }
    // A page may have changed the record while its rights were asked for.
    const isStale = company === entry && id === this.companyId();
    this.selected.next(withRights(isStale ? this.selectedCompany() : company, rights));
    if (!this.checkPermissions()) this.leave(AREA);
  }

  /** Asks for the rights again, such as after a role has changed. */
  refreshPermissions(): void {
    if (!this.isSwitching()) void this.setSelectedCompany(this.selectedCompany());
  }

  /** Shows a record that has just come everywhere. It changes neither the selection nor the user's rights. */
  updateCompany(company: Company): void {
    this.changeCompany(company.id, ({ roles, unreadMessages, permissions, hasAdminPermission }) => ({
      ...company,
      ...{ roles, unreadMessages, permissions, hasAdminPermission },
    }));
  }

  /** Changes an organisation wherever it is held, and leaves the rest of each record alone, which may be newer there. */
  changeCompany(id: number, changesOf: (held: Company) => Partial<Company>): void {
    const change = (held: Company) => changed(held, changesOf(held));
    this.listed.update((list) =>
      list.map((entry) => {
        if (entry.id !== id) return entry;
        if (entry instanceof Company) return change(entry);
        const { name, users } = change(Object.assign(new Company(), entry));
        return Object.assign(new CompanySummary(), { id, name, users });
      }),
    );
    if (id === this.companyId()) this.selected.next(change(this.selectedCompany()));
    const own = this.memberships().find((each) => each.id === id);
    if (own) this.store.dispatch(new CompanyAction(CompanyActionType.UPDATE_COMPANY, change(own)));
  }

  /** Shows saved settings everywhere, also if the administrator has moved on to another organisation. */
  updateSettings(id: number, changes: Partial<CompanySettings>): void {
    this.changeCompany(id, ({ settings }) => ({
      settings: Object.assign(new CompanySettings(), settings, changes),
    }));
  }

  /** The caller selects another organisation. */
  removeLoadedCompany(id: number): void {
    this.listed.update((list) => list.filter((entry) => entry.id !== id));
  }

  /** Writes the number of created users everywhere; the selection stays where it is. */
  setCompanyUserCount({ id }: Pick<Company, 'id'>, created: number): void {
    this.changeCompany(id, ({ users }) => ({ users: { ...users, created } }));
  }

  /** Creates an organisation and selects it, unless the user has turned to something else meanwhile. */
  async createCompany(name: string, isAwaited: () => boolean): Promise<Company | ApiError> {
    const company = await firstValueFrom(this.companyApi.addCompany(name, this.session.userInfo!.id));
    if (company instanceof ApiError) {
      if (company.isUnanswered) void this.loadCompanies();
      return company;
    }
    this.listed.update((list) => [...list, company]);
    void this.loadCompanies();
    if (isAwaited()) void this.setSelectedCompany(company);
    return company;
  }

  /** All organisations of the server for who may list them, else those that the user administers. */
  getCompanies(): Observable<(Company | CompanySummary)[] | ApiError> {
    if (this.permissions().adminListOrganisations) return this.companyApi.getCompanies();
    return this.companyApi
      .companyMember()
      .pipe(map((own) => (own instanceof ApiError ? own : own.filter((each) => each.hasAdminPermission))));
  }

  private async loadCompanies(): Promise<void> {
    const request = ++this.newestList;
    const companies = await queryUntil(this.left$)(this.getCompanies());
    if (request === this.newestList && !(companies instanceof ApiError)) this.listed.set(companies);
  }

  private isInside(): boolean {
    return this.router.url.startsWith(AREA);
  }

  /** Does nothing once the user has left the administration. */
  private leave(address: string): void {
    if (this.isInside()) void this.router.navigateByUrl(address);
  }
}
