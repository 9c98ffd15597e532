/*
 * Offers the import and export of users for one organisation and follows what is running. Import
 * progress has two sources: the plan run by the match service, and afterwards or separately a
 * token in the store whose server-side job is polled here. Both feed one computed value that
 * drives the indicator and locks the import button. Token completion, a regular tick during
 * imports and the end of a plan are merged into the changed output, which asks the parent to
 * reload. When a job ends, its token is removed and any shortfall is reported.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  inject,
  input,
  output,
  signal,
  untracked,
} from '@angular/core';
import { takeUntilDestroyed, toObservable } from '@angular/core/rxjs-interop';
import type { ImportStatus } from '@api/manage/manage-records';
import { ManageService } from '@api/manage/manage.service';
import { CompanyFeaturesEnum } from '@base/protocol/companies';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ButtonComponent } from '@kit/button/button.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { delay, EMPTY, filter, interval, last, map, merge, type Observable, switchMap, tap } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { UserExportService } from '../user-export/user-export.service';
import { watchImport } from './matching/import-status';
import { TransferIndicatorComponent } from './transfer-indicator.component';
import {
  selectUserImportTokens,
  type UserImportToken,
  UserImportTokenAction,
  UserImportTokenActionType,
} from './user-import-tokens';
import { UserMatchService } from './matching/user-match.service';

/**
 * In milliseconds: while an import runs, the parent is told every 20 seconds that the list may
 * have changed.
 */
const UPDATE_USER_LIST_INTERVAL = 20_000;
/** How long the full bar stays. */
const FINISHED_TIME = 500;

/**
 * A total of 0, as while a plan is being prepared, gives 0 instead of NaN. For 1 of 3 the result
 * is 33.
 */
const percent = (part: number, whole: number) => (whole ? Math.round((part / whole) * 100) : 0);

/** Starts imports and exports of users, and shows their progress. The page's own buttons stand between. */
@Component({
  selector: 'app-user-transfer',
  imports: [ButtonComponent, TransferIndicatorComponent, TranslatePipe],
  template: `
    @if (importProgress(); as progress) {
      <app-transfer-indicator [label]="progress.label | translate" [percentage]="progress.percentage" />
    }
    @if (exportPercentage() !== undefined) {
      <app-transfer-indicator
        [label]="'dashboard.companySettings.user.exportStatus' | translate"
        [percentage]="exportPercentage()!"
      />
    }
    <ng-content />
    @if (!isMobile() && offersImport()) {
      <app-button
        text="dashboard.companySettings.user.import"
        buttonType="textButton"
        [disabled]="!company().permissions.adminAddUsers || !!importProgress()"
        (clicked)="openImportUserModal()"
      />
    }
    @if (!isMobile() && offersExport()) {
      <app-button
        text="dashboard.companySettings.user.export"
        buttonType="textButton"
        [disabled]="!company().permissions.adminListUsers"
        (clicked)="openExportModal()"
      />
    }
  `,
  styles: ':host { display: contents; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserTransferComponent {
  readonly isMobile = input(false);
  /** The organisation's users may have changed. */
  readonly changed = output<void>();
  /**
   * Emitted instead of opening the wizard when the organisation has no room for another user.
   */
  readonly limitReached = output<void>();
  private readonly settings = inject(CompanySettingsService);
  private readonly manage = inject(ManageService);
  private readonly session = inject(TolvarinService);
  private readonly store = inject(Store);
  private readonly matchService = inject(UserMatchService);
  private readonly exportService = inject(UserExportService);
  private readonly dialogs = injectDialogs();

  protected readonly company = this.settings.selectedCompany;
  /**
   * Read once at creation, so this instance stays bound to that organisation even if the settings
   * select another one later.
   */
  private readonly companyId = this.settings.companyId();
  private readonly tokens = this.store.selectSignal(selectUserImportTokens);
  private readonly token = computed(() =>
    this.tokens().find(({ CompanyId }) => CompanyId === this.companyId),
  );
  private readonly userImportPercentage = signal(0);
  /**
   * Undefined until the wizard is opened from this instance; without it there is no base to add
   * new members to.
   */
  private userCountBeforeImport?: number;

  protected readonly offersImport = computed(() => this.company().settings.manual_account_creation);
  /**
   * Either the organisation's feature or the user's own role is enough.
   */
  protected readonly offersExport = computed(
    () =>
      this.company().hasFeature(CompanyFeaturesEnum.ExportUsers) ||
      this.session.userInfo?.roles.some(({ name }) => name === '{{serveradmins}}'),
  );
  protected readonly exportPercentage = computed(() =>
    this.exportService.userExportPercentage(this.companyId),
  );
  /**
   * A running plan of this organisation takes precedence over a token. Plans of other
   * organisations are ignored, and with neither source the result is undefined, which hides the
   * indicator.
   */
  protected readonly importProgress = computed(() => {
    const plan = this.matchService.progress();
    if (plan?.companyId === this.companyId)
      return { label: plan.progressLabel, percentage: percent(plan.itemsHandled, plan.itemsToHandle) };
    const label = 'dashboard.companySettings.user.importStaus';
    return this.token() && { label, percentage: this.userImportPercentage() };
  });

  constructor() {
    // Reduced to a boolean so that it changes only at the start and end. Watching the progress
    // itself would restart the interval through switchMap with each update, and the 20 seconds
    // might never pass.
    const isImporting = computed(() => !!this.importProgress());
    // The switchMap on the token drops the polling of an earlier one as soon as the token changes
    // or disappears.
    merge(
      toObservable(this.token).pipe(switchMap((token) => (token ? this.follow(token) : EMPTY))),
      toObservable(isImporting).pipe(switchMap((is) => (is ? interval(UPDATE_USER_LIST_INTERVAL) : EMPTY))),
      this.matchService.finished$.pipe(filter((id) => id === this.companyId)),
    )
      .pipe(takeUntilDestroyed())
      .subscribe(() => this.changed.emit());

    // A plan for another organisation counts as 0, so its members are not added to this one's
    // total.
    const membersCreated = computed(() => {
      const plan = this.matchService.progress();
      return plan?.companyId === this.companyId ? plan.membersCreated : 0;
    });
    // Adds to the count taken before the wizard opened, not to the current one, because
    // membersCreated is a running total: 40 before and 3 created give 43, and at 5 created 45.
    // Untracked, so that reading the company does not make the effect depend on the very object
    // whose count it updates.
    effect(() => {
      const [before, created] = [this.userCountBeforeImport, membersCreated()];
      if (before !== undefined && created)
        untracked(() => this.settings.setCompanyUserCount(this.company(), before + created));
    });
  }

  protected async openImportUserModal(): Promise<void> {
    const company = this.company();
    // A maxUsers of null means no limit. With a limit of 50, the wizard opens at 49 users and is
    // refused at 50.
    if (company.maxUsers !== null && company.users.created >= company.maxUsers)
      return this.limitReached.emit();
    // Has to be taken before the wizard opens, since a plan started from it may create members
    // while the dialog is still awaited.
    this.userCountBeforeImport = company.users.created;
    const load = () => import('./user-wizard.component').then((m) => m.UserWizardComponent);
    if (await this.dialogs.open(load, { company })) this.changed.emit();
  }

  protected async openExportModal(): Promise<void> {
    const load = () =>
      import('../user-export/export-options.component').then((m) => m.ExportOptionsComponent);
    const config = await this.dialogs.open(load);
    // A dialog closed without options exports nothing.
    if (config) await this.exportService.exportUsers(this.companyId, this.company().users.created, config);
  }

  /** Emits when the server has finished. */
  private follow(token: UserImportToken): Observable<void> {
    // The percentage is shared between successive tokens, so the value of the previous job has to
    // be cleared first.
    this.userImportPercentage.set(0);
    // Each good status moves the bar, while an error leaves it where it was. Only the last status
    // reaches finish, after a half-second delay; the token stays in the store until then, which
    // keeps the full bar visible.
    return watchImport(this.manage, token.ASyncToken).pipe(
      tap((status) => {
        if (!(status instanceof ApiError))
          this.userImportPercentage.set(percent(status.created, status.queued));
      }),
      last(),
      delay(FINISHED_TIME),
      map((status) => this.finish(token, status)),
    );
  }

  private finish(token: UserImportToken, status: ImportStatus | ApiError): void {
    // Removed whatever the outcome, or the finished job would be followed again the next time this
    // organisation is shown.
    this.store.dispatch(new UserImportTokenAction(UserImportTokenActionType.Remove, token));
    const isUnknown = status instanceof ApiError;
    // With 10 expected and 8 created, 2 are missing. After an error the created count is unknown,
    // so all 10 are reported, under a separate key that says so.
    const missing = token.expected - (isUnknown ? 0 : status.created);
    // Zero or less means that at least the expected number was created, so no dialog is needed.
    if (missing <= 0) return;
    void this.dialogs.open(() => import('./import-report.component').then((m) => m.ImportReportComponent), {
      texts: ['dashboard.companySettings.user.wizard.report.incomplete'],
      parameters: { companyName: this.company().name },
      failures: new Map([[isUnknown ? 'createUsersUnknown' : 'createUsers', [String(missing)]]] as const),
    });
  }
}
