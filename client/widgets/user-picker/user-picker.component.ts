import { NgTemplateOutlet } from '@angular/common';
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  effect,
  ElementRef,
  inject,
  input,
  model,
  type OnInit,
  signal,
  type TemplateRef,
  untracked,
  viewChild,
  type WritableSignal,
} from '@angular/core';
import { outputFromObservable, takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { bestFirst } from '@base/text/fuzzy-search';
import { isNamedAmong } from '@base/text/searching';
import { SearchFilter, UserPickerEndpoints } from '@core/models/people/user-search';
import { type SortingEnum } from '@core/models/sorting';
import type { User } from '@core/models/people/user';
import type { UserGroup } from '@core/models/people/user-group';
import type { UserSettings } from '@core/models/people/user-settings';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompany } from '@core/store/companies';
import { selectUserInfo } from '@core/store/user-info';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { ChipContainerComponent } from '@kit/chips/chip-container.component';
import type { ChipItem } from '@kit/chips/chip-name';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { InfiniteScrollDirective } from '@kit/directives/infinite-scroll.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { RowWindowDirective } from '@kit/lists/row-window.directive';
import { SelectScrollerItemComponent } from '@kit/lists/select-scroller-item.component';
import { SelectionListComponent } from '@kit/lists/selection-list.component';
import { FieldPanel } from '@kit/overlay/field-panel';
import { InfoBannerComponent } from '@kit/panels/info-banner.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { ContactGroupNamePipe } from '@kit/text/contact-group-name.pipe';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { map, type Observable, Subject, type Subscription } from 'rxjs';
import { loadedList } from '@kit/lists/loaded-list';
import { PagedList } from '@kit/lists/paged-list';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { PickerGroups } from './picker-groups';
import { PAGE_SIZE, PickerLists } from './picker-lists.service';
import { UserPickerFilterModalComponent } from './user-picker-filter-modal.component';

/** With fewer people left in the list, the next page is fetched. */
const FEWEST_LISTED = 10;

type Identified = { id: number };
type Row = { id: number | string; name: string } & (
  { user: User; group?: undefined } | { user?: undefined; group: UserGroup }
);
const has = (list: readonly Identified[], { id }: Identified) => list.some((item) => item.id === id);
const namesOf = (list: readonly { name: string }[]) => list.map(({ name }) => name).join(', ');
const without = <T extends Identified>(list: readonly T[], { id }: Identified): T[] =>
  list.filter((item) => item.id !== id);

/** Chooses people, and where the host wants it contact groups, of the organisation. */
@Component({
  selector: 'app-user-picker',
  imports: [
    ChipContainerComponent,
    ContactGroupNamePipe,
    IconButtonComponent,
    IconComponent,
    InfiniteScrollDirective,
    InfoBannerComponent,
    LoadFailedComponent,
    NgTemplateOutlet,
    ProfileImageComponent,
    RowWindowDirective,
    TranslatePipe,
    SearchInputComponent,
    SelectionListComponent,
    SelectScrollerItemComponent,
    SpinnerComponent,
    UserPickerFilterModalComponent,
  ],
  templateUrl: './user-picker.component.html',
  styleUrls: ['./user-picker.component.css', './group-mark.css'],
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [FieldPanel],
})
export class UserPickerComponent implements OnInit {
  /** Which of the server's lists of people to offer. */
  readonly userPickerEndpoints = input<`${UserPickerEndpoints}`>();
  /** The place whose saved filter of contact groups applies. */
  readonly searchFilter = input<`${SearchFilter}`>('contacts');
  /** Without one, the picker follows the active organisation. */
  readonly companyId = model<number | null | undefined>();
  readonly isCompanySettings = input(false);
  /** The channel that the chosen people are for. */
  readonly chatId = input<number>();
  readonly selectedUsers = model<User[]>([]);
  readonly selectedGroups = model<UserGroup[]>([]);
  /** Shows the list in a panel, and only while the field is in use. */
  readonly selectionOverlay = input(false);
  /** Lists the chosen people and groups above the field. */
  readonly showChips = model(true);
  /** Marks chosen rows by their ground in place of a tick. */
  readonly highlightSelection = input(false);
  readonly disabled = input(false);
  readonly showUserGroups = input(false);
  readonly singleUserPicker = input(false);
  readonly singleSelectedUser = model<User>();
  readonly autoFocusSearchField = input(true);
  readonly includeOwnUser = input(false);
  /** Offers the people of all organisations. */
  readonly overallContacts = input(false);
  /** Without it, only groups can be chosen. */
  readonly showUsers = input(true);
  /** How many people can be chosen. */
  readonly userLimit = input<number>();
  readonly usersToExclude = input<readonly User[]>();
  protected readonly createChannel$ = new Subject<void>();
  readonly openCreateChannelModal = outputFromObservable(this.createChannel$);
  private readonly lists = inject(PickerLists);
  private readonly session = inject(TolvarinService);
  private readonly store = inject(Store);
  private readonly panel = inject(FieldPanel);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  protected readonly hasFocus = signal(false);
  protected readonly searchTerm = signal('');
  protected readonly showUserGroupFilterModal = signal(false);
  protected readonly groups = new PickerGroups();
  protected readonly haveGroupsFailed = signal(false);
  protected readonly listing = new PagedList<User>({
    pageSize: PAGE_SIZE,
    fetch: (offset, limit) => this.requestPage(offset, limit),
    prepare: (users) => this.prepare(users),
    isHidden: (user) => this.isSelected(user) || has(this.usersToExclude() ?? [], user),
  });

  private readonly userInfo = this.store.selectSignal(selectUserInfo);
  private readonly activeCompany = this.store.selectSignal(selectActiveCompany);
  private readonly list = viewChild.required<TemplateRef<unknown>>('list');
  private followsCompany = true;
  private readonly lastSearchTerm = signal('');
  private userSettings?: UserSettings;
  private sorting: readonly SortingEnum[] = [];
  /** The contact groups that people are limited to. */
  private filterIds: readonly number[] = [];
  private groupRequest?: Subscription;
  private settingsUpdates?: Subscription;

  protected readonly listedUsers = computed(() =>
    this.notAmongChips(this.listing.items(), this.selectedUsers()),
  );
  protected readonly listedGroups = computed(() =>
    this.showUserGroups() ? this.notAmongChips(this.groups.filteredUserGroups(), this.selectedGroups()) : [],
  );
  /** Groups come first. In a search, the best match does, and people before groups that match alike. */
  protected readonly rows = computed((): Row[] => {
    const users = this.listedUsers().map((user): Row => ({ id: user.id, name: user.name, user }));
    const groups = this.listedGroups().map((group): Row => ({ ...asChip(group), group }));
    const term = this.lastSearchTerm().trim();
    if (!term) return [...groups, ...users];
    if (this.listing.isBeginning()) return [];
    // Later pages only add to the end: rows must not move while somebody scrolls.
    return [...bestFirst(term, [...users.slice(0, PAGE_SIZE), ...groups]), ...users.slice(PAGE_SIZE)];
  });
  protected readonly hasToChoose = computed(
    () =>
      !this.singleUserPicker() &&
      (this.rows().some((row) => !this.isChosen(row)) ||
        this.listing.isBeginning() ||
        !isNamedAmong(this.searchTerm(), [
          ...this.chips(),
          ...(this.usersToExclude() ?? []),
          ...this.inChannel.items(),
        ])),
  );
  protected readonly chips = computed((): ChipItem[] => [
    ...(this.showUsers() ? this.selectedUsers() : []),
    ...(this.showUserGroups() ? this.selectedGroups().map(asChip) : []),
  ]);
  protected readonly needsInput = computed(
    () =>
      this.showUsers() &&
      !!this.userInfo().permissions?.restrictionUserlistRequiresInput &&
      !this.searchTerm().trim(),
  );
  protected readonly isEmpty = computed(() => {
    const { isLoading, hasFailed } = this.listing;
    if (!this.showUsers()) return !!this.groups.userGroups().length && !this.listedGroups().length;
    if (isLoading() || hasFailed() || this.listedUsers().length) return false;
    return this.selectionOverlay() || !this.listedGroups().length || this.needsInput();
  });
  /** Members and invited people with the searched name. The list leaves them out, so a search for them finds nobody. */
  protected readonly inChannel = loadedList(() => {
    const [channelId, term] = [this.chatId(), this.lastSearchTerm().trim()];
    if (!channelId || !term || !this.isEmpty()) return null;
    return this.lists.inChannel(channelId, term).pipe(map((users) => this.named(users)));
  });
  protected readonly namesInChannel = computed(() => namesOf(this.inChannel.items()));
  /** Named when nobody is found: the user may have forgotten the saved filter. */
  protected readonly filterNames = computed(() => namesOf(this.groups.selectedFilterGroups()));
  protected readonly isFull = computed(() => this.selectedUsers().length >= (this.userLimit() || Infinity));

  constructor() {
    // Follows the active organisation, unless the host has named one.
    effect(() => {
      const company = this.activeCompany();
      untracked(() => {
        if (this.followsCompany && company && company.id !== this.companyId()) this.openCompany(company.id);
      });
    });
    // No event tells who joined or left, or has a new name.
    inject(SocketConnectionService)
      .reconnect$.pipe(takeUntilDestroyed())
      .subscribe(() => this.listing.refresh());
    inject(DestroyRef).onDestroy(() => {
      this.listing.stop();
      this.groupRequest?.unsubscribe();
      this.settingsUpdates?.unsubscribe();
    });
  }

  ngOnInit(): void {
    if (this.singleUserPicker()) this.showChips.set(false);
    // Not later, when the user may be typing in another field.
    this.hasFocus.set(this.autoFocusSearchField());
    this.settingsUpdates = this.session.userSettings$.subscribe((settings) => this.takeSettings(settings));
    const given = this.companyId();
    this.followsCompany = !given;
    if (given) this.openCompany(given);
  }

  /** Begins a search, unless the list already shows it. */
  filter(term: string): void {
    // The field reports after a pause; a pick may have cleared it meanwhile.
    if (term === this.lastSearchTerm() || term !== this.searchTerm()) return;
    this.lastSearchTerm.set(term);
    this.listing.restart();
    this.groups.search(term);
  }

  toggleUser(user: User): void {
    this.hasFocus.set(true);
    this.panel.close();
    if (this.singleUserPicker()) {
      this.singleSelectedUser.set(user);
      this.selectedUsers.set([user]);
      return;
    }
    if (this.isSelected(user)) {
      this.choose(this.selectedUsers, without(this.selectedUsers(), user));
      this.listing.restart();
    } else if (!this.isFull()) {
      this.choose(this.selectedUsers, [...this.selectedUsers(), user]);
      if (this.userPickerEndpoints() === UserPickerEndpoints.UserGroupWizard) this.listing.skip();
    }
    this.clearSearch();
    if (this.listedUsers().length < FEWEST_LISTED) this.listing.loadNext();
  }

  addGroup(group: UserGroup): void {
    if (this.isGroupSelected(group)) return this.removeGroup(group);
    this.choose(this.selectedGroups, [...this.selectedGroups(), group]);
    this.panel.close();
    this.clearSearch();
  }

  removeGroup(group: UserGroup): void {
    this.choose(this.selectedGroups, without(this.selectedGroups(), group));
    this.groups.putBack(group);
  }

  removeUser(user: User): void {
    this.choose(this.selectedUsers, without(this.selectedUsers(), user));
    this.listing.putBack(user);
  }

  isSelected(user: User): boolean {
    return has(
      this.singleUserPicker() ? [this.singleSelectedUser() ?? { id: 0 }] : this.selectedUsers(),
      user,
    );
  }

  isGroupSelected(group: UserGroup): boolean {
    return has(this.selectedGroups(), group);
  }

  onFocus(hasFocus: boolean): void {
    this.hasFocus.set(hasFocus);
  }

  /** Each choice closes it again, as it covers what stands below the field. */
  openOverlay(): void {
    if (this.selectionOverlay()) this.panel.open(this.list(), this.element);
  }

  /** A list that stayed open would take the keys of the next field. */
  closeOverlay(): void {
    this.panel.close();
  }

  /** The filter is saved by now: later pickers of the same place start with it. */
  onFilterModalConfirm(groups: UserGroup[]): void {
    this.showUserGroupFilterModal.set(false);
    this.groups.limitTo(groups);
    this.filterIds = groups.map(({ id }) => id);
    const settings = this.session.userSettings;
    settings.setSearchFilter(this.companyId()!, this.searchFilter(), [...this.filterIds]);
    this.session.settings = this.userSettings = settings;
    this.listing.restart();
    // Shows the people of these groups, who are only offered and not chosen yet.
    this.hasFocus.set(true);
    this.openOverlay();
  }

  protected isChosen({ user, group }: Row): boolean {
    return group ? this.isGroupSelected(group) : this.isSelected(user);
  }

  protected openByKey(event: Event): void {
    if (!this.selectionOverlay() || this.panel.isOpen()) return;
    event.preventDefault(); // the new list would move on to its second entry
    this.openOverlay();
  }

  /** For this search: the saved filter stays. */
  protected searchEverybody(): void {
    this.groups.limitTo([]);
    this.groups.search(this.searchTerm());
    this.filterIds = [];
    this.listing.restart();
    this.hasFocus.set(true);
  }

  protected removeChip({ id }: ChipItem): void {
    const user = this.selectedUsers().find((one) => one.id === id);
    const group = this.selectedGroups().find((one) => asChip(one).id === id);
    if (user) this.removeUser(user);
    else if (group) this.removeGroup(group);
  }

  /** Offered where the user may create channels and the host knows how. */
  protected offersChannel(): boolean {
    return this.isFull() && !!this.userInfo().permissions?.createChannels && this.createChannel$.observed;
  }

  protected loadGroups(companyId: number): void {
    this.groupRequest?.unsubscribe();
    this.haveGroupsFailed.set(false);
    const isManaged = !this.showUsers() || this.isCompanySettings();
    // The saved filter holds from the first page on, before its groups are loaded.
    const saved = isManaged ? [] : (this.userSettings?.getSearchFilter(companyId, this.searchFilter()) ?? []);
    this.filterIds = saved;
    this.groupRequest = this.lists.groups(companyId, isManaged).subscribe((groups) => {
      if (groups instanceof ApiError) return this.haveGroupsFailed.set(true);
      this.groups.take(groups, saved);
      this.filterIds = this.groups.selectedFilterGroups().map(({ id }) => id);
      // The first page was limited to groups that do not exist any more.
      if (this.filterIds.length < saved.length) this.listing.restart();
    });
  }

  /** From two choices on, a form around it hears of input, and asks before that is lost. */
  private choose<T>(list: WritableSignal<T[]>, chosen: T[]): void {
    const count = () => this.selectedUsers().length + this.selectedGroups().length;
    const former = count();
    list.set(chosen);
    if (Math.max(former, count()) > 1) this.element.dispatchEvent(new Event('input', { bubbles: true }));
  }

  private notAmongChips<T extends Identified>(listed: readonly T[], chosen: readonly T[]): readonly T[] {
    const ids = new Set(chosen.map(({ id }) => id));
    return this.showChips() ? listed.filter(({ id }) => !ids.has(id)) : listed;
  }

  private clearSearch(): void {
    this.searchTerm.set('');
    this.filter('');
  }

  private openCompany(companyId: number): void {
    this.companyId.set(companyId);
    this.groups.take([], []);
    this.loadGroups(companyId);
    this.listing.restart();
  }

  private requestPage(offset: number, limit: number): Observable<User[] | ApiError> | null {
    const endpoint = this.userPickerEndpoints();
    const companyId = this.companyId();
    if (!this.showUsers() || !endpoint || !companyId || !this.mayList(endpoint)) return null;
    return this.lists.users(endpoint, {
      companyId: this.overallContacts() ? null : companyId,
      channelId: this.chatId(),
      offset,
      limit,
      search: this.lastSearchTerm().trim(),
      sorting: this.sorting,
      groupIds: this.filterIds.length ? this.filterIds : undefined,
      includeOwnUser: this.includeOwnUser(),
      chosen: this.selectedUsers(),
    });
  }

  /** Some organisations list their people only for a search. */
  private mayList(endpoint: `${UserPickerEndpoints}`): boolean {
    if (endpoint === UserPickerEndpoints.UserGroupWizard || this.lastSearchTerm().trim()) return true;
    const permissions =
      endpoint === UserPickerEndpoints.InviteChannel
        ? this.activeCompany()?.permissions
        : this.userInfo().permissions;
    return !permissions?.restrictionUserlistRequiresInput;
  }

  private prepare(users: User[]): User[] {
    const excluded = new Set(this.usersToExclude()?.map(({ id }) => id));
    return bestFirst(this.lastSearchTerm(), this.named(users)).filter(({ id }) => !excluded.has(id));
  }

  private named(users: User[]): User[] {
    const order = this.userSettings?.userDisplay;
    if (order) for (const user of users) user.name = user.getPreferredName(order);
    return users;
  }

  private takeSettings(settings: UserSettings): void {
    const sorting = settings.getPreferedSorting();
    const isOther = !!this.userSettings && sorting.join() !== this.sorting.join();
    this.userSettings = settings;
    this.sorting = sorting;
    this.listing.items.update((users) => [...this.named(users)]);
    if (this.selectedUsers().length) this.selectedUsers.set([...this.named(this.selectedUsers())]);
    if (isOther) this.listing.restart();
  }
}

/** Ids of users and groups overlap. */
const asChip = ({ id, name }: UserGroup): ChipItem => ({ id: `group${id}`, name, groupId: id });
