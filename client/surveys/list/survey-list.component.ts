/*
 * Puts the surveys handed in by the page into a table and carries out the actions chosen there.
 * Inputs flow through effects into the table manager, which builds the rows and calls back into
 * run() for menu entries and row clicks. The selection is copied from the table into a signal that
 * actions on several surveys read. Server calls deliver either a result or an ApiError as an
 * ordinary value, so each action checks what came back before it changes the list or shows a
 * message.
 */
import { ChangeDetectionStrategy, Component, effect, inject, input, signal, untracked } from '@angular/core';
import { SurveyListConstraint, SurveyService } from '@api/surveys/survey.service';
import { DialogMessageKind } from '@core/dialogs/dialog-message';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { GlobalErrorKey } from '@core/dialogs/global-error-key';
import { SurveyDetails } from '@core/models/surveys/survey';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { DownloadService } from '@files/entries/downloads';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { ChipComponent } from '@kit/chips/chip.component';
import { IconComponent } from '@kit/icon/icon.component';
import { loadedList } from '@kit/lists/loaded-list';
import { MenuItemComponent } from '@kit/menu/menu-item.component';
import { MenuComponent } from '@kit/menu/menu.component';
import { MenuDirective } from '@kit/menu/menu.directive';
import { injectDialogs } from '@kit/modal/dialogs';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { PopoverComponent } from '@kit/popover/popover.component';
import { PopoverDirective } from '@kit/popover/popover.directive';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TableCellDirective } from '@kit/table/table-cell.directive';
import type { TableRow } from '@kit/table/table-model';
import { TableComponent } from '@kit/table/table.component';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import { TooltipDirective } from '@kit/tooltip/tooltip.directive';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom, map } from 'rxjs';
import { SurveyPeopleComponent } from '../survey-people.component';
import { SurveyAction, SurveyListTableDataManager, getDisplayedButtons, mayDearchive } from './survey-table';

/**
 * The Record type makes the compiler demand a text as soon as a constraint is added.
 */
const emptyTexts: Record<SurveyListConstraint, string> = {
  created_by_and_not_archived: 'dashboard.surveys.surveysOverview.list.empty.mine',
  invited_and_not_archived: 'dashboard.surveys.surveysOverview.list.empty.active',
  archived_or_over: 'dashboard.surveys.surveysOverview.list.empty.archived',
};

/** The surveys of one tab, and what can be done with one or several of them. */
@Component({
  selector: 'app-survey-list',
  imports: [
    ChipComponent,
    FormatDatePipe,
    IconButtonComponent,
    IconComponent,
    LoadFailedComponent,
    MenuComponent,
    MenuDirective,
    MenuItemComponent,
    PopoverComponent,
    PopoverDirective,
    SpinnerComponent,
    SurveyPeopleComponent,
    TableCellDirective,
    TableComponent,
    TooltipDirective,
    TranslatePipe,
  ],
  templateUrl: './survey-list.component.html',
  styleUrl: './survey-list.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SurveyListComponent {
  readonly surveys = input.required<readonly SurveyDetails[]>();
  readonly activeTab = input.required<SurveyListConstraint>();
  readonly isSearched = input(false);
  private readonly service = inject(SurveyService);
  private readonly session = inject(TolvarinService);
  private readonly downloads = inject(DownloadService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly dialogs = injectDialogs();

  protected readonly emptyTexts = emptyTexts;
  /**
   * A status not named here yields undefined, which means no special look.
   */
  protected readonly statusLooks: Record<string, 'success' | 'warning' | undefined> = {
    active: 'success',
    notStarted: 'warning',
  };
  /**
   * Both callbacks read their inputs and signals when they are called. At this point the required
   * inputs have no value yet.
   */
  protected readonly table = new SurveyListTableDataManager({
    actionsOf: (survey) => getDisplayedButtons(survey, this.activeTab(), this.isOwn(survey)),
    run: (action, survey) => this.run(action, survey),
  });
  /**
   * A copy of the table's selection, set through selectedItemsChanged. It must hold the very
   * objects of the current rows, because run() looks a survey up with includes(), which compares
   * by identity.
   */
  protected readonly selectedSurveys = signal<SurveyDetails[]>([]);
  /** The survey whose popover was opened last. */
  protected readonly asked = signal<SurveyDetails | null>(null);
  protected readonly mayDearchive = mayDearchive;
  /**
   * Holds an object rather than the bare id: a new object counts as a change even with the same
   * id, so opening the popover of the same survey again loads its invitees again.
   */
  private readonly participantsOf = signal<{ id: number } | null>(null);
  /** Holds one entry: that survey with its invitees. */
  protected readonly details = loadedList<SurveyDetails>(() => {
    // Null until a popover is first opened, so no details are requested before that.
    const survey = this.participantsOf();
    return (
      survey &&
      this.service.details(survey.id).pipe(map((one) => (one instanceof ApiError ? one : [one.details])))
    );
  });

  constructor() {
    effect(() => {
      // The value is not used. Reading it is what makes the effect run again when the tab changes.
      this.activeTab();
      this.table.initialize();
    });
    effect(() => {
      const surveys = this.surveys();
      // Only a new list may run this effect. Signals read further down, such as activeTab by way
      // of actionsOf, would otherwise become triggers too.
      untracked(() => {
        this.table.show(surveys);
        // An empty list has no table that could report it.
        this.selectedItemsChanged(this.table.getSelectedRows());
      });
    });
  }

  protected isOwn({ creatorId }: SurveyDetails): boolean {
    return creatorId === this.session.userInfo?.id;
  }

  /**
   * A row's data is the survey it was built from, so the signal receives the listed objects
   * themselves.
   */
  protected selectedItemsChanged(rows: TableRow[]): void {
    this.selectedSurveys.set(rows.map(({ data }) => data));
  }

  protected showParticipantsPopover({ id }: SurveyDetails): void {
    this.participantsOf.set({ id: id! });
  }

  /**
   * Serves both directions through the flag. The calls run side by side, and nothing is taken from
   * the list here.
   */
  protected async archive(surveys: SurveyDetails[], archive: boolean): Promise<void> {
    const results = await Promise.all(
      surveys.map(({ id }) => firstValueFrom(this.service.archive(id!, archive))),
    );
    // One message stands for the whole batch: of the results true, error, error, only the first
    // error is shown.
    const failure = results.find((result) => result !== true);
    if (failure instanceof ApiError) this.messages.showToastFailure(failure, GlobalErrorKey.Unknown);
  }

  /**
   * Asks once for the whole batch, then deletes side by side. Every survey is tried, even when
   * another one fails.
   */
  protected async delete(surveys: SurveyDetails[]): Promise<void> {
    const form = surveys.length > 1 ? 'plural' : 'singular';
    const isConfirmed = await this.dialogs.confirm({
      title: `dashboard.surveys.surveyDelete.title.${form}`,
      message: `dashboard.surveys.surveyDelete.description.${form}`,
      confirm: `dashboard.surveys.surveyDelete.btn.delete.${form}`,
      danger: true,
    });
    if (!isConfirmed) return;
    const answers = await Promise.all(
      surveys.map(async ({ id }) => {
        const answer = await firstValueFrom(this.service.delete(id!));
        // Each survey leaves the list as soon as its own deletion is confirmed. If one of three
        // fails, two disappear and the failed one stays listed.
        if (answer === true) this.service.removeFromList(id!);
        return answer;
      }),
    );
    const failures = answers.filter((answer) => answer !== true);
    if (!failures.length) return;
    // A single unanswered call is enough to report the missing answer instead of the general
    // warning, so one message at most appears for a batch.
    if (failures.some(({ isUnanswered }) => isUnanswered))
      return this.messages.showError(GlobalErrorKey.NoAnswer);
    const texts = 'dashboard.surveys.deleteWarning';
    void this.messages.showNotice(
      DialogMessageKind.warning,
      `${texts}.title`,
      `${texts}.message`,
      undefined,
      `${texts}.close`,
    );
  }

  /**
   * The one entry for menu entries and row clicks. The dialogs are not opened here: their ids go
   * out through subjects of the service. Where a promise is started, `void` marks that nobody
   * waits for it.
   */
  private run(action: SurveyAction, survey: SurveyDetails): void {
    const { id } = survey;
    switch (action) {
      case SurveyAction.FollowSurvey:
      case SurveyAction.UnfollowSurvey:
        return this.toggleFollow(survey);
      case SurveyAction.OpenSurvey:
        return this.service.showSurveyDetails$.next(id);
      case SurveyAction.ShowResults:
        return this.service.showSurveyResults$.next(id);
      case SurveyAction.EditSurvey:
        return this.service.showSurveyCreate$.next({ id, showCreationModel: true });
      case SurveyAction.ArchiveSurvey:
      case SurveyAction.DearchiveSurvey:
        // Takes just the clicked row, whatever is ticked. Deleting differs: with three rows
        // ticked, the menu of one of them deletes all three.
        return void this.archive([survey], action === SurveyAction.ArchiveSurvey);
      case SurveyAction.ExportSurvey:
        return this.export(survey);
      case SurveyAction.ShowDeleteModal:
        // A ticked row stands for all ticked rows, any other for itself.
        return void this.delete(this.selectedSurveys().includes(survey) ? this.selectedSurveys() : [survey]);
    }
  }

  private toggleFollow(survey: SurveyDetails): void {
    const isWatching = !survey.isWatching;
    // The list changes only after the server has agreed, so a failed call leaves nothing to undo.
    this.service.watch(survey.id!, isWatching).subscribe((result) => {
      // A new SurveyDetails carries the changed flag. Changing the listed object in place would
      // keep the same reference, which signals do not see as a change.
      if (result === true)
        return this.service.onPollEdited(Object.assign(new SurveyDetails(), survey, { isWatching }));
      console.error(`[ERROR] SurveyListComponent.toggleFollowSurveyBtnClbk: ${result.message}`);
      this.messages.showToastFailure(result, GlobalErrorKey.Unknown);
    });
  }

  private export({ id, name }: SurveyDetails): void {
    this.service.export(id!).subscribe((file) => {
      // A failure arrives here as a value, not through an error callback. A survey named Lunch is
      // saved as Lunch.csv.
      if (file instanceof ApiError) this.messages.showError(GlobalErrorKey.Unknown);
      else this.downloads.saveBlobDataAsFile(`${name}.csv`, file);
    });
  }
}
