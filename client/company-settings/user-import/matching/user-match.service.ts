/*
 * Runs an import plan in the background and tells the user how it ended. A start claims the single
 * slot by publishing a first progress value, fetches the organisation's groups and hands them with
 * the plan to a PlanRun, along with a callback that republishes the run's counters. When the run
 * settles, the slot is cleared, the organisation's id is emitted, and a report dialog or a success
 * toast follows. The progress signal doubles as the lock.
 */
import { inject, Injectable, signal } from '@angular/core';
import { ManageService } from '@api/manage/manage.service';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { type ComponentLog, LOG } from '@core/logging/log';
import { ApiError } from '@core/request/api-error';
import { injectDialogs } from '@kit/modal/dialogs';
import { firstValueFrom, Subject } from 'rxjs';
import { UserImportErrorCode } from '../list/import-errors';
import type { ImportPlan } from './import-plan';
import { PlanRun, type PlanTarget } from './plan-run';

export interface ImportProgress {
  companyId: number;
  itemsHandled: number;
  itemsToHandle: number;
  membersCreated: number;
  progressLabel: string;
}

/** Carries out the plan of a user comparison, one at a time. A plan outlives the wizard and the page. */
@Injectable({ providedIn: 'root' })
export class UserMatchService {
  private readonly manage = inject(ManageService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly dialogs = injectDialogs();

  private readonly current = signal<ImportProgress | null>(null);
  private readonly finished = new Subject<number>();
  /**
   * Kept after the run has ended, so that the log can still tell which steps failed.
   */
  private lastRun?: PlanRun;

  /** Null while no plan runs. */
  readonly progress = this.current.asReadonly();
  /** The id of the organisation in which a plan has ended. */
  readonly finished$ = this.finished.asObservable();

  /** Resolves once the plan is under way, or to why nothing of it is done. */
  async start(plan: ImportPlan, target: PlanTarget, companyName: string): Promise<ApiError | undefined> {
    // Nothing is awaited between this check and the first publish below, so two calls made in the
    // same tick cannot both pass.
    if (this.progress())
      return new ApiError().deserialize({ short_message: UserImportErrorCode.PlanRunning });
    const { companyId } = target;
    // Without a run, as during preparation, the three counters fall back to 0.
    const publish = (progressLabel: string, run?: PlanRun) => {
      const { itemsHandled = 0, itemsToHandle = 0, membersCreated = 0 } = run ?? {};
      this.current.set({ companyId, itemsHandled, itemsToHandle, membersCreated, progressLabel });
    };
    publish('dashboard.companySettings.user.wizard.status.prepare');
    const groups = await firstValueFrom(this.manage.listGroups(companyId));
    // A refusal arrives as a value, not as an exception. The slot has to be released here, or each
    // later start would be answered with PlanRunning.
    if (groups instanceof ApiError) {
      console.error('[import - matching] error retreiving groups');
      this.current.set(null);
      return groups;
    }
    // Reads run, which is assigned only once the constructor below has returned; calling it from
    // inside that constructor would throw.
    const update = () => publish('dashboard.companySettings.user.wizard.status.match', run);
    const run: PlanRun = (this.lastRun = new PlanRun(this.manage, plan, target, groups, update));
    update();
    // Not awaited, so the caller gets its answer while the plan is still working. The slot is
    // cleared before the id is emitted, so a subscriber to finished$ already sees null progress.
    void run.run().finally(() => {
      this.current.set(null);
      this.finished.next(companyId);
      this.report(run, companyName);
    });
    return undefined;
  }

  @LOG('UserMatchService')
  getLog(): Promise<ComponentLog> {
    // Gives step names and a count of refused users, but not the users' names.
    return Promise.resolve({
      progress: this.progress(),
      failedSteps: [...(this.lastRun?.failures.keys() ?? [])],
      refusedUsers: this.lastRun?.refusedUsers.length ?? 0,
    });
  }

  /** Tells the administrator, whichever page is open by now. */
  private report({ failures, refusedUsers, hasUnanswered }: PlanRun, companyName: string): void {
    // Either one failed step or one refused user is enough for the report; the toast needs both to
    // be empty.
    if (failures.size || refusedUsers.length) {
      const load = () => import('../import-report.component').then((m) => m.ImportReportComponent);
      const texts = [
        'dashboard.companySettings.user.wizard.report.incomplete',
        ...(hasUnanswered ? ['dashboard.companySettings.user.wizard.report.unanswered'] : []),
      ];
      void this.dialogs.open(load, { texts, parameters: { companyName }, failures, refusedUsers });
    } else {
      const text = 'dashboard.companySettings.user.wizard.report.done';
      this.messages.showToastWithHtml(DialogMessageKind.success, text, { companyName }).subscribe();
    }
  }
}
