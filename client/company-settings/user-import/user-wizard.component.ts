/*
 * Takes a parsed user list into a company along one of two paths: sending its rows as new users,
 * or comparing them with the users of a chosen role and carrying out the differences. `source`
 * parses the file into `list`, and lazy computed plans derive from that list, so they may be read
 * only once it is set. `step` holds the position, and `goOn` decides whether to check something,
 * ask the server or simply move. When matching, the comparison is fetched once for review and
 * again at the end, so that only differences found both times are meant to go into the plan.
 */
import {
  afterRenderEffect,
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  ElementRef,
  inject,
  input,
  output,
  signal,
  viewChild,
  viewChildren,
} from '@angular/core';
import { PermissionsService } from '@api/company/permissions.service';
import { ManageService } from '@api/manage/manage.service';
import { Brands } from '@base/brands';
import {
  DialogMessageKind,
  GlobalDialogMessageService,
  GlobalErrorKey,
} from '@core/dialogs/global-dialog-message.service';
import type { Company } from '@core/models/company/company';
import type { Role } from '@core/models/company/role';
import type { UserImportProblem } from '@core/models/people/user-import';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { CheckboxComponent } from '@kit/controls/checkbox.component';
import { RadioButtonComponent } from '@kit/controls/radio-button.component';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { loadedList } from '@kit/lists/loaded-list';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { FullscreenModalComponent } from '@kit/modal/fullscreen-modal.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { AlertComponent } from '@kit/panels/alert.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SelectionItemComponent } from '@kit/selection/selection-item.component';
import { SelectionComponent } from '@kit/selection/selection.component';
import { SimpleTableComponent } from '@kit/table/simple-table.component';
import { WizardStepComponent } from '@kit/wizard/wizard-step.component';
import { WizardComponent } from '@kit/wizard/wizard.component';
import { Store } from '@ngrx/store';
import { TranslateService } from '@ngx-translate/core';
import { mayGrant } from '@widgets/role-picker/user-role-picker.component';
import { firstValueFrom } from 'rxjs';
import { UserAttributesService } from '../user-infos/user-attributes.service';
import { isValidMapping } from './list/column-mapping';
import { ConflictUserModalComponent } from './conflict-user-modal.component';
import { importColumns } from './list/import-columns';
import { errorCodeOf, errorTextOf, UserImportErrorCode } from './list/import-errors';
import { ImportFile } from './list/import-file';
import { planMatching } from './matching/import-plan';
import { ImportReportComponent } from './import-report.component';
import {
  buildHashTable,
  type Comparison,
  type MatchMethod,
  planImport,
  readMatches,
  toMatchUser,
  usersToCompare,
  whatStillHolds,
} from './matching/matching';
import type { ImportMemberList } from './list/member-list';
import { RoleRowsComponent } from './role-rows.component';
import { UploadStepComponent } from './upload-step.component';
import { UserImportTokenAction, UserImportTokenActionType } from './user-import-tokens';
import { UserMappingComponent } from './user-mapping.component';
import { UserMatchService } from './matching/user-match.service';

/**
 * The order here is the order of the wizard: `move` steps to the neighbour by index, and `goTo`
 * uses the same index to pick the rendered step. The template therefore has to render its steps in
 * this order for the current mode. For example, `authorization` has index 3 when importing and 8
 * when matching.
 */
const STEPS = {
  import: ['import', 'importList', 'conflictUsers', 'authorization', 'confirm'],
  matching: [
    'import',
    'importList',
    'usermatching',
    'chooseRole',
    'conflictUsers',
    'newUsers',
    'deactivateUsers',
    'updateUsers',
    'authorization',
    'confirm',
  ],
} as const;
type Mode = keyof typeof STEPS;
/**
 * The union of the step names of both modes. It relies on `as const`, without which the names
 * would widen to plain strings.
 */
type Step = (typeof STEPS)[Mode][number];

/**
 * What the wizard shows at its end. A failure or an unknown outcome fills in `texts` alone; the
 * count and the refused users come with an answered import.
 */
interface Result {
  texts: string[];
  membersLength?: number;
  refusedUsers?: UserImportProblem[];
}

/** Brings a CSV list into an organisation: as new users, or compared with the users of one role. */
@Component({
  selector: 'app-user-wizard',
  imports: [
    AlertComponent,
    CheckboxComponent,
    ConflictUserModalComponent,
    DIALOG_PARTS,
    FormRedirectionGuardComponent,
    FullscreenModalComponent,
    ImportReportComponent,
    LoadFailedComponent,
    RadioButtonComponent,
    RoleRowsComponent,
    SelectionComponent,
    SelectionItemComponent,
    SimpleTableComponent,
    ToggleComponent,
    UploadStepComponent,
    UserMappingComponent,
    WizardComponent,
    WizardStepComponent,
  ],
  templateUrl: './user-wizard.component.html',
  styleUrl: './user-wizard.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserWizardComponent {
  /** With the administrator's rights in it. */
  readonly company = input.required<Company>();
  /** True once an import has been sent, whatever came of it. */
  readonly closed = output<boolean>();
  private readonly manage = inject(ManageService);
  protected readonly attributeList = inject(UserAttributesService);
  private readonly permissionsApi = inject(PermissionsService);
  private readonly session = inject(TolvarinService);
  private readonly store = inject(Store);
  private readonly translations = inject(TranslateService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly lifetime = inject(DestroyRef);
  protected readonly matchService = inject(UserMatchService);

  protected readonly initColumnDefs = importColumns(this.translations);
  private readonly heading = viewChild<ElementRef<HTMLElement>>('heading');
  private readonly wizard = viewChild(WizardComponent);
  private readonly stepViews = viewChildren(WizardStepComponent);

  protected readonly attributes = computed(() => this.attributeList.attributes() ?? []);
  protected readonly allRoles = loadedList(() => this.permissionsApi.get(this.company().id));
  /**
   * Leaves out the roles that `mayGrant` denies for the administrator's own permissions, so nobody
   * is offered a role they may not hand out.
   */
  protected readonly roles = computed(() =>
    this.allRoles.items().filter((role) => mayGrant(role, this.company().permissions)),
  );
  /**
   * Matching can add, change and deactivate users, so it asks for five rights together: adding,
   * deleting and renaming users, and viewing and editing groups. One missing right makes this
   * false.
   */
  protected readonly hasPermissionForMatchUsers = computed(() => {
    const may = this.company().permissions;
    const mayChangeGroups = may.adminViewCompanyGroups && may.adminEditCompanyGroups;
    return may.adminAddUsers && may.adminDeleteUsers && may.adminRenameUsers && mayChangeGroups;
  });
  /**
   * A limit of null means that there is none. Reaching the limit is still fine: with 50 allowed,
   * 50 created users give false and 51 give true. The rows of the list are not counted in.
   */
  protected readonly isOverLimit = computed(() => {
    const { maxUsers, users } = this.company();
    return maxUsers !== null && maxUsers < users.created;
  });

  protected readonly wizardSelection = signal<Mode | null>(null);
  /**
   * Decides the mode. While it is null, `steps` falls back to the import order and `isMatching` is
   * false.
   */
  protected readonly showWizardSteps = signal<Mode | null>(null);
  protected readonly isMatching = computed(() => this.showWizardSteps() === 'matching');
  protected readonly steps = computed((): readonly Step[] => STEPS[this.showWizardSteps() ?? 'import']);
  protected readonly step = signal<Step>('import');
  protected readonly isLoading = signal(false);
  protected readonly showConfirmModal = signal(false);
  protected readonly result = signal<Result | null>(null);

  /**
   * Gets the signal itself rather than its present value, so attributes that load later can still
   * be read. `attributes` has to be declared above, as fields are initialised in order.
   */
  protected readonly source = new ImportFile(this.attributes);
  protected readonly mappingValidation = computed(() => isValidMapping(this.source.mapping()));
  protected readonly list = signal<ImportMemberList | undefined>(undefined);
  protected readonly columnDefs = computed(() => importColumns(this.translations, this.list()));
  /**
   * Also true while there is no list yet. An empty tag counts as no tag.
   */
  protected readonly hasNoTags = computed(() => !this.list()?.members.some(({ tag }) => tag));
  protected readonly limitGroupCommunication = signal(this.session.appType === Brands.Ostrel);
  protected readonly matchMethod = signal<MatchMethod | null>(null);
  protected readonly roleToMatch = signal<Role | null>(null);
  /**
   * Undefined in a plain import, and in matching until the server has compared the list.
   * `conflictUsers` then falls back to the plain plan.
   */
  protected readonly comparison = signal<Comparison | undefined>(undefined);
  protected readonly shouldNotDeactivate = signal(false);
  protected readonly selectedRole = signal<Role | null>(null);

  /**
   * Computed values run when first read, so the assertion holds as long as nothing reads this
   * before `parseList` has set a list.
   */
  private readonly plainImport = computed(() => planImport(this.list()!));
  /**
   * Needs both a list and a match method. `goOn` reads it in the `usermatching` step, which
   * `mayGoOn` keeps blocked until a method is chosen.
   */
  private readonly duplicates = computed(() => buildHashTable(this.list()!.members, this.matchMethod()!));
  protected readonly conflictUsers = computed(() => (this.comparison() ?? this.plainImport()).conflictUsers);
  /**
   * Conflicting rows come first, then those that the list itself left out.
   */
  protected readonly rowsToMend = computed(() => [...this.conflictUsers(), ...this.list()!.leftOut]);
  /** The people whom the current step shows. */
  protected readonly reviewed = computed((): readonly object[] => {
    // The three review steps come after `chooseRole`, which is passed only once `comparison` is
    // set, so the assertions below hold. Other steps give an empty list. An update wraps its row
    // together with more data, hence the unwrapping.
    const [step, comparison] = [this.step(), this.comparison()];
    if (step === 'newUsers') return comparison!.newUsers;
    if (step === 'deactivateUsers') return comparison!.deleteUsers;
    return step === 'updateUsers' ? comparison!.updateUsers.map(({ row }) => row) : [];
  });
  /**
   * Steps without an entry may be left freely. The test with `in` is needed because a missing
   * entry and an unmet condition both look falsy: `usermatching` without a method has an entry of
   * null and blocks, while `conflictUsers` has no entry and passes.
   */
  protected readonly mayGoOn = computed(() => {
    const conditions: Partial<Record<Step, unknown>> = {
      import: this.source.file() && !this.source.isReading() && !this.source.errorParsing(),
      importList: !this.isOverLimit(),
      usermatching: this.matchMethod(),
      chooseRole: this.roleToMatch(),
      authorization: this.selectedRole(),
    };
    return !(this.step() in conditions) || !!conditions[this.step()];
  });

  /**
   * The effect tracks the `heading` query, so it runs again when another element takes that
   * reference, not after each rendering.
   */
  constructor() {
    // The pressed button has gone with the step before, so the new heading takes the focus.
    afterRenderEffect(() => this.heading()?.nativeElement.focus());
  }

  protected titleOf(step: Step): string {
    return `dashboard.companySettings.user.wizard.stepTitle.${step}`;
  }

  protected headingOf(step: Step): string {
    return `dashboard.companySettings.user.wizard.${step}.title`;
  }

  /**
   * Valid in the three review steps only, as the cast assumes. With nobody to show in `newUsers`,
   * the key ends in `newUsers.description.empty`.
   */
  protected reviewText(): string {
    const step = this.step() as 'newUsers' | 'deactivateUsers' | 'updateUsers';
    return `dashboard.companySettings.user.wizard.${step}.description${this.reviewed().length ? '' : '.empty'}`;
  }

  /**
   * Handles the button that leads onwards. Steps named here have to pass a check or do some work
   * first; the others move on directly.
   */
  protected async goOn(): Promise<void> {
    switch (this.step()) {
      case 'import':
        // Does not move yet. `parseList` closes this dialog and takes the step once the file could
        // be parsed.
        return this.showConfirmModal.set(true);
      case 'importList':
        // A matching run goes on even if the plain plan finds no valid new user, since its rows
        // are still to be compared with existing users.
        return this.goOnIf(this.isMatching() || this.plainImport().hasValidUser);
      case 'usermatching':
        return this.goOnIf(this.duplicates().valid.size > 0);
      case 'chooseRole':
        return this.whileLoading(() => this.submitMatching());
      case 'confirm':
        return this.whileLoading(() => (this.isMatching() ? this.finishMatching() : this.sendUsers()));
      default:
        return this.move(1);
    }
  }

  /**
   * There must be a neighbour in that direction, as the index is not checked. `goOn` keeps to this
   * by handling `confirm`, the last step, without moving. From `importList`, a step forward leads
   * to `conflictUsers` when importing and to `usermatching` when matching.
   */
  protected move(by: 1 | -1): void {
    this.goTo(this.steps()[this.steps().indexOf(this.step()) + by]);
  }

  /**
   * If parsing yields nothing, the wizard stays on its step and keeps the list it had.
   */
  protected parseList(): void {
    this.showConfirmModal.set(false);
    const list = this.source.parseList();
    if (!list) return;
    this.list.set(list);
    // Choices made for a former list must not carry over to this one.
    this.comparison.set(undefined);
    // Without a method, `mayGoOn` holds the `usermatching` step until one is picked again.
    this.matchMethod.set(null);
    this.move(1);
  }

  /**
   * Keeps `step` and the wizard component on the same position. Changing `step` alone would update
   * the conditions and texts but leave the displayed step behind.
   */
  private goTo(step: Step): void {
    this.step.set(step);
    this.wizard()?.goToStep(this.stepViews()[this.steps().indexOf(step)]);
  }

  /**
   * Without a valid user the wizard returns to the upload. The error set here also blocks that
   * step in `mayGoOn` for as long as it stands.
   */
  private goOnIf(hasValidUser: boolean): void {
    if (hasValidUser) return this.move(1);
    console.error('[import] no valid user found');
    this.source.errorParsing.set({ code: UserImportErrorCode.NoValidUser });
    this.goTo('import');
  }

  /**
   * Clears the flag even if the work throws, so the wizard cannot be left in its loading state.
   * The rejection still reaches the caller.
   */
  private async whileLoading(work: () => Promise<void>): Promise<void> {
    this.isLoading.set(true);
    await work().finally(() => this.isLoading.set(false));
  }

  /**
   * Fetches the comparison for the review steps. A refusal with a short message leads back to the
   * upload; without one the wizard stays on this step, where the request can be repeated.
   */
  private async submitMatching(): Promise<void> {
    const comparison = await this.compare();
    // The wizard may have been closed during the request, and then there is nothing left to move
    // or report.
    if (this.lifetime.destroyed) return;
    if (comparison instanceof ApiError)
      return comparison.shortMessage ? this.showRefusal(comparison) : undefined;
    this.comparison.set(comparison);
    this.move(1);
  }

  /**
   * Returns failures instead of throwing them, so both callers have to test for `ApiError`. It
   * serves the review as well as the second look just before the work starts.
   */
  private async compare(): Promise<Comparison | ApiError> {
    // Taken before the request, so that the answer is read against the same list, table and method
    // that were sent.
    const [list, table, matchMethod] = [this.list()!, this.duplicates(), this.matchMethod()!];
    const users = usersToCompare(list, table);
    const matches = await firstValueFrom(
      this.manage.matchUsers(users, this.company().id, matchMethod, this.roleToMatch()!.id),
    );
    if (matches instanceof ApiError) {
      // The request layer offers another try if no answer came, but not if it cannot be read.
      if (!matches.shortMessage && !this.lifetime.destroyed)
        this.messages.showToastError(GlobalErrorKey.GeneralRequestError);
      return matches;
    }
    const administratorId = this.session.userInfo?.id;
    return readMatches(matches, list, table, { matchMethod, administratorId });
  }

  private async showRefusal(error: ApiError): Promise<void> {
    await this.messages.showNotice(
      DialogMessageKind.error,
      'dashboard.companySettings.user.wizard.error.title',
      errorTextOf(errorCodeOf(error)),
      undefined,
      'dashboard.companySettings.user.wizard.error.actions.ok',
    );
    this.goTo('import');
  }

  /**
   * Sends the rows of the plain plan, not every member of the list.
   */
  private async sendUsers(): Promise<void> {
    const target = this.target();
    const users = this.plainImport().rows.map((row) => toMatchUser(row, this.list()!));
    const answer = await firstValueFrom(this.manage.createUsers(users, target));
    if (answer instanceof ApiError) {
      // Without an answer, or after a timeout, nobody can tell whether the users were created. The
      // outcome is then reported as a timeout and not as a refusal.
      const isUnknown = answer.isUnanswered || errorCodeOf(answer) === UserImportErrorCode.Timeout;
      if (isUnknown) this.result.set({ texts: [errorTextOf(UserImportErrorCode.Timeout)] });
      else this.showFailure(answer);
      return;
    }
    // Counts the users in the answer, not the rows sent: an answer with 48 users gives 48, however
    // many problems it lists beside them.
    const expected = answer.users.length;
    // With a token the server is still at work, so the store receives it together with the
    // expected count. The result appears at once either way.
    if (answer.async) {
      const token = { ASyncToken: answer.async, CompanyId: target.companyId, expected };
      this.store.dispatch(new UserImportTokenAction(UserImportTokenActionType.Add, token));
    }
    this.result.set({
      texts: ['dashboard.companySettings.user.wizard.finish.description'],
      membersLength: expected,
      refusedUsers: answer.problematic_users,
    });
  }

  /**
   * Time may have passed since the review, so the list is compared again and the reviewed
   * comparison is narrowed by the latest one before the plan is made. A failed comparison stops
   * everything before `start`.
   */
  private async finishMatching(): Promise<void> {
    const latest = await this.compare();
    if (this.lifetime.destroyed) return;
    if (latest instanceof ApiError) return latest.shortMessage ? this.showFailure(latest) : undefined;
    const comparison = whatStillHolds(this.comparison()!, latest);
    const plan = planMatching(this.list()!, comparison, this.shouldNotDeactivate());
    const error = await this.matchService.start(plan, this.target(), this.company().name);
    if (error instanceof ApiError) this.showFailure(error);
    else if (!this.lifetime.destroyed) this.closed.emit(false);
  }

  /**
   * Puts the specific reason first and the general explanation after it. No count is set, as
   * nothing is known to have been imported.
   */
  private showFailure(error: ApiError): void {
    const texts = [
      errorTextOf(errorCodeOf(error)),
      'dashboard.companySettings.user.wizard.error.description',
    ];
    this.result.set({ texts });
  }

  /**
   * Shared by both ways of finishing. The role is present by then, because `mayGoOn` does not let
   * the `authorization` step pass without one.
   */
  private target() {
    return {
      companyId: this.company().id,
      roleId: this.selectedRole()!.id,
      limitGroupCommunication: this.limitGroupCommunication(),
    };
  }
}
