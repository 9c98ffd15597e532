/*
 * Loads the roles of one organisation and narrows them to those the user may grant and whose
 * displayed name contains the search term. The organisation comes from the parent or, if the
 * administration is followed, from its current choice together with the permissions held there.
 * Choices live in the selectedRoles model, which the parent can bind in both directions. The same
 * computed lists serve the inline list and the floating one; in floating mode the chosen roles are
 * left out, and the panel opens only while there is room and something to show or to wait for.
 */
import { NgTemplateOutlet } from '@angular/common';
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  ElementRef,
  inject,
  Injector,
  input,
  linkedSignal,
  model,
  type OnInit,
  signal,
  type TemplateRef,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { contains } from '@base/text/searching';
import { PermissionsService } from '@api/company/permissions.service';
import { UsersService } from '@api/users/users.service';
import { PERMISSIONS, Permissions } from '@core/models/company/permissions';
import { Role } from '@core/models/company/role';
import { ApiError } from '@core/request/api-error';
import { selectPermissions } from '@core/store/permissions';
import { ChipContainerComponent } from '@kit/chips/chip-container.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { IconComponent } from '@kit/icon/icon.component';
import { loadedList } from '@kit/lists/loaded-list';
import { SelectScrollerItemComponent } from '@kit/lists/select-scroller-item.component';
import { SelectionListComponent } from '@kit/lists/selection-list.component';
import { FieldPanel } from '@kit/overlay/field-panel';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { combineLatest, type Observable } from 'rxjs';
import { AdministeredCompany } from './administered-company';
import { RoleNamePipe } from './role-name.pipe';

export enum UserRolePickerEndpoint {
  getPermissions = 'get-permissions',
  availableRoles = 'available-roles',
}

/** Whether the user holds all rights of a role. Restrictions take rights away, so they do not count. */
export const mayGrant = (role: Role, held: Permissions | null | undefined): boolean =>
  PERMISSIONS.every((flag) => !role.permissions[flag] || flag.includes('restriction') || held?.[flag]);

/** Chooses among those roles of an organisation that the user may grant. */
@Component({
  selector: 'app-user-role-picker',
  imports: [
    ChipContainerComponent,
    IconComponent,
    LoadFailedComponent,
    NgTemplateOutlet,
    RoleNamePipe,
    SearchInputComponent,
    SelectScrollerItemComponent,
    SelectionListComponent,
    SpinnerComponent,
    TranslatePipe,
  ],
  templateUrl: './user-role-picker.component.html',
  styles: `
    :host {
      display: flex;
      flex-direction: column;
      gap: var(--space-2);
      min-height: 0;
    }

    .entry {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      height: var(--target);
      padding-inline: var(--space-2);
    }

    .entry.chosen {
      background: var(--chosen);
    }

    .cut {
      flex: 1;
    }

    .none {
      padding: var(--space-6) var(--space-4);
      color: var(--text-faint);
      text-align: center;
    }

    app-icon {
      width: 20px;
      height: 20px;
    }

    app-spinner {
      margin-block: var(--space-3);
    }
  `,
  providers: [FieldPanel, RoleNamePipe],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserRolePickerComponent implements OnInit {
  /**
   * The template literal type lets a parent pass the plain text instead of importing the enum.
   */
  readonly userRolePickerEndpoint = input<`${UserRolePickerEndpoint}`>('get-permissions');
  /**
   * Also written from within, when the administration switches to another organisation.
   */
  readonly companyId = model<number | null>();
  readonly selectedRoles = model<Role[]>([]);
  /** Marks chosen rows of the inline list by their ground in place of a tick. */
  readonly highlightSelection = input(false);
  readonly autoFocusSearchField = input(true);
  /** Chips and a floating list in place of the inline list. */
  readonly selectionOverlay = input(false);
  /** How many roles can be chosen through the floating list. */
  readonly limit = input<number | null>();
  /** Follows the organisation that is chosen in the administration. Read once. */
  readonly listenToCompanySettings = input(true);
  private readonly panel = inject(FieldPanel);
  /**
   * Kept so that ngOnInit can look up the administration on demand; a plain inject() would create
   * it for pickers that do not follow it.
   */
  private readonly injector = inject(Injector);
  private readonly lifetime = inject(DestroyRef);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly permissionsApi = inject(PermissionsService);
  private readonly usersApi = inject(UsersService);
  /**
   * Roles are searched by the name on screen, so built-in roles are found in the current language.
   */
  private readonly names = inject(RoleNamePipe);

  /**
   * The text in the search field. The lists depend on the trimmed copy in term, which filter()
   * sets later.
   */
  protected readonly searchTerm = signal<string | null | undefined>('');
  /**
   * Starts as the autofocus input says and can be overwritten; a change of that input resets it.
   */
  protected readonly hasFocus = linkedSignal<boolean | null | undefined>(this.autoFocusSearchField);
  protected readonly roles = loadedList((): Observable<Role[] | ApiError> | null => {
    const id = this.companyId();
    // Without an organisation there is nothing to ask the server for.
    if (!id) return null;
    return this.userRolePickerEndpoint() === UserRolePickerEndpoint.availableRoles
      ? this.usersApi.availableRoles(id)
      : this.permissionsApi.get(id);
  });
  private readonly list = viewChild.required<TemplateRef<void>>('list');
  private readonly term = signal('');
  private readonly ownPermissions = inject(Store).selectSignal(selectPermissions);
  /**
   * Null until the administration reports an organisation; until then the user's own permissions
   * count.
   */
  private readonly administeredPermissions = signal<Permissions | null | undefined>(null);
  /** With those that are chosen. */
  protected readonly filteredRoles = computed(() => {
    const held = this.administeredPermissions() ?? this.ownPermissions();
    return this.roles
      .items()
      .filter((role) => mayGrant(role, held) && contains(this.names.transform(role), this.term()));
  });
  /**
   * The floating list leaves out what is already chosen, while the inline list keeps it and marks
   * it.
   */
  protected readonly listedRoles = computed(() =>
    this.filteredRoles().filter((role) => !this.selectionOverlay() || !this.isRoleSelected(role)),
  );
  /**
   * False only if roles match and all of them are chosen. With Guest as the sole match and already
   * chosen it is false; with no match at all it is true.
   */
  protected readonly hasToChoose = computed(
    () => !this.filteredRoles().length || this.listedRoles().some((role) => !this.isRoleSelected(role)),
  );

  /**
   * Inputs have no values from the parent in the constructor yet, so the choice to listen is read
   * here.
   */
  ngOnInit(): void {
    // The lookup is skipped if the input is false, and yields null where no administration is
    // provided.
    const administered = this.listenToCompanySettings() && this.injector.get(AdministeredCompany, null);
    if (!administered) return;
    // Nothing arrives until both streams have emitted. The DestroyRef is passed because ngOnInit
    // is no injection context.
    combineLatest([administered.selectedCompany$, administered.permissions$])
      .pipe(takeUntilDestroyed(this.lifetime))
      .subscribe(([company, permissions]) => {
        // With no organisation chosen, the last one stays in place.
        if (!company?.id) return;
        // An empty set instead of null: null would make filteredRoles fall back to the user's own
        // permissions, which may allow more than those held in this organisation.
        this.administeredPermissions.set(permissions ?? new Permissions());
        this.companyId.set(company.id);
      });
  }

  isRoleSelected(role: Role): boolean {
    // Compared by id, since a chosen role and a loaded one can be different objects.
    return this.selectedRoles().some(({ id }) => id === role.id);
  }

  /** Toggles the role. */
  addRole(role: Role): void {
    if (this.isRoleSelected(role)) return this.removeRole(role);
    this.selectedRoles.update((roles) => [...roles, role]);
    // Before the check below, which would otherwise count only the matches of the old term: after
    // a search that found just this role, the panel would close although others remain.
    this.clearSearch();
    // With a limit of 1, the first choice gives 1 < 1, so there is no room and the panel closes.
    if (!this.canOpenRolesOverlay()) this.closeOverlay();
  }

  removeRole(role: Role): void {
    this.selectedRoles.update((roles) => roles.filter(({ id }) => id !== role.id));
    this.clearSearch();
  }

  /** Called after a pause in the typing, when the user may be in the next field already. */
  filter(term: string): void {
    this.term.set(term.trim());
    // A term of spaces is empty after trimming and opens nothing.
    if (this.term() && this.hasFocus()) this.openOverlay();
  }

  canOpenRolesOverlay(): boolean {
    // No limit, null or undefined, means endless room.
    const hasRoom = this.selectedRoles().length < (this.limit() ?? Infinity);
    // While loading the panel may open with no entries yet.
    return hasRoom && (this.roles.isLoading() || this.listedRoles().length > 0);
  }

  openOverlay(): void {
    if (this.selectionOverlay() && this.canOpenRolesOverlay())
      this.panel.open(this.list(), this.element, ['event-form-search-overlay-pane']);
  }

  closeOverlay(): void {
    this.panel.close();
  }

  protected openByKey(event: Event): void {
    // With an inline list or an open panel the key keeps its usual effect.
    if (!this.selectionOverlay() || this.panel.isOpen()) return;
    event.preventDefault(); // the new list would move on to its second entry
    this.openOverlay();
  }

  private clearSearch(): void {
    this.searchTerm.set('');
    // Cleared at once, without waiting for the search field to report its new text.
    this.term.set('');
  }
}
