/*
 * Keeps the state of the surveys page and connects it to the survey service, the push events and
 * the address. Requests go out through `loadSurveys`, and their answers come back separately on
 * the service's `surveys$` stream, which files them under the active tab. The visible list is then
 * derived from that tab's listing, the company and the search term. Opening and closing of the
 * dialogs also arrives as service streams, and closing one may load the list again. A change of
 * company throws away the listings and closes the editor before loading anew.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  inject,
  signal,
  untracked,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ActivatedRoute, type Params, Router } from '@angular/router';
import { contains } from '@base/text/searching';
import { SurveyListConstraint, type SurveyListState, SurveyService } from '@api/surveys/survey.service';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';
import { selectActiveCompany } from '@core/store/companies';
import { selectPermissions } from '@core/store/permissions';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { HeadMarkComponent } from '@kit/layout/head-mark.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TabsHeadComponent, TabsHeadItemComponent } from '@kit/tabs/tabs-head.component';
import { ObjectChangeSocketService } from '@messaging/events/object-change-socket.service';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { auditTime, type Observable } from 'rxjs';
import { SurveyDetailComponent } from './answering/survey-detail.component';
import { SurveyResultComponent } from './answering/survey-result.component';
import { SurveyListComponent } from './list/survey-list.component';
import { SurveyCreateComponent } from './wizard/survey-create.component';

/**
 * The order matters: the component drops the first entry for users who may not create polls.
 */
const tabs = [
  {
    constraint: SurveyListConstraint.createdByAndNotArchived,
    text: 'dashboard.surveys.surveysOverview.yours',
  },
  {
    constraint: SurveyListConstraint.invitedAndNotArchived,
    text: 'dashboard.surveys.surveysOverview.active',
  },
  { constraint: SurveyListConstraint.archivedOrOver, text: 'dashboard.surveys.surveysOverview.archive' },
];

/** The surveys page: three lists, and the dialogs that work on one survey. */
@Component({
  selector: 'app-surveys-overview',
  imports: [
    HeadMarkComponent,
    IconButtonComponent,
    LoadFailedComponent,
    SearchInputComponent,
    SpinnerComponent,
    SurveyCreateComponent,
    SurveyDetailComponent,
    SurveyListComponent,
    SurveyResultComponent,
    TabsHeadComponent,
    TabsHeadItemComponent,
    TranslatePipe,
  ],
  templateUrl: './surveys-overview.component.html',
  styleUrl: './surveys-overview.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { class: 'keeps-rows' },
})
export class SurveysOverviewComponent {
  private readonly service = inject(SurveyService);
  private readonly router = inject(Router);
  private readonly route = inject(ActivatedRoute);
  private readonly company = inject(Store).selectSignal(selectActiveCompany);
  protected readonly permissions = inject(Store).selectSignal(selectPermissions);

  /**
   * Read once to start the signal below, which drives the view. `loadSurveys` writes both, so that
   * the stored tab and the shown one stay the same.
   */
  @persistedField(StorageKey.ActiveSurveyTab) accessor _activeTab =
    SurveyListConstraint.invitedAndNotArchived;
  protected readonly activeTab = signal(this._activeTab);
  protected readonly searchTerm = signal('');
  protected readonly showCreateSurveyModal = signal(false);
  protected readonly surveyIdToEdit = signal<number | null>(null);
  protected readonly showSurveyDetail = signal<number | null>(null);
  protected readonly showSurveyResults = signal<number | null>(null);
  /**
   * The last answer for each tab. Going back to a tab shows its former listing until the new
   * answer replaces it.
   */
  private readonly surveys = signal<Partial<Record<SurveyListConstraint, SurveyListState>>>({});
  private readonly companyId = computed(() => this.company()?.id);

  protected readonly tabs = computed(() => (this.permissions()?.createPolls ? tabs : tabs.slice(1)));
  /** None until the tab's first answer. */
  protected readonly listing = computed(() => this.surveys()[this.activeTab()]);
  /**
   * The company is compared here as well, so an answer for the former company that arrives after a
   * switch shows no foreign surveys.
   */
  protected readonly activeTabSurveys = computed(() => {
    return (this.listing()?.surveys ?? []).filter(
      ({ name, companyId }) => companyId === this.companyId() && contains(name, this.searchTerm()),
    );
  });

  constructor() {
    const { service } = this;
    const changes = inject(ObjectChangeSocketService);
    // `takeUntilDestroyed` without an argument needs an injection context, so this may be called
    // only while the constructor runs.
    const follow = <T>(stream$: Observable<T>, react: (value: T) => void) =>
      stream$.pipe(takeUntilDestroyed()).subscribe(react);

    follow(service.surveys$, (listing) => {
      // An answer for a tab that the user has left in the meantime is dropped; returning to that
      // tab asks again.
      if (listing.constraint === this.activeTab())
        this.surveys.update((all) => ({ ...all, [this.activeTab()]: listing }));
    });
    follow(service.loadSurveysListSubject, (load) => {
      if (load) this.loadSurveys(SurveyListConstraint.createdByAndNotArchived);
    });
    follow(service.showSurveyDetails$, (id) => {
      // The user may have answered, of which a server tells only those who follow the survey.
      if (!id && this.showSurveyDetail()) this.loadSurveys();
      // Set after the check above, which needs the former id to tell a dialog that closes from one
      // that was never open.
      this.showSurveyDetail.set(id);
    });
    follow(service.showSurveyResults$, (id) => this.showSurveyResults.set(id));
    follow(service.showSurveyCreate$, ({ id, showCreationModel }) => {
      this.surveyIdToEdit.set(id);
      this.showCreateSurveyModal.set(!!showCreationModel);
      // Also a save that failed halfway may have left a draft.
      if (!showCreationModel) this.loadSurveys();
    });
    // Events may have been missed while the connection was down, so the list is fetched afresh.
    follow(inject(SocketConnectionService).reconnect$, () => this.loadSurveys());
    follow(changes.pollCreated$, () => this.loadSurveys());
    follow(changes.pollDeleted$, ({ poll }) => service.removeFromList(poll.id!));
    // Many answers in quick succession lead to one load a second at most, rather than one for each
    // answer.
    follow(changes.answerStored$.pipe(auditTime(1000)), () => this.loadSurveys());
    // The parameters are delivered on subscribing too, so an address that names a survey opens its
    // dialog on arrival.
    follow(this.route.queryParams, (params) => this.openFromAddress(params));

    // Starts with the present company, so that the effect's first run loads the list without
    // resetting a dialog.
    let shownCompanyId = this.companyId();
    effect(() => {
      if (shownCompanyId !== this.companyId()) {
        shownCompanyId = this.companyId();
        this.surveys.set({});
        this.showCreateSurveyModal.set(false);
        this.surveyIdToEdit.set(null);
      }
      // `loadSurveys` reads the active tab. If the effect tracked that, each change of tab would
      // run it again and send a second request.
      untracked(() => this.loadSurveys());
    });
  }

  protected loadSurveys(tab = this.activeTab()): void {
    this._activeTab = tab;
    this.activeTab.set(tab);
    // Without a company nothing is requested. The effect in the constructor loads as soon as an id
    // appears.
    if (this.companyId()) this.service.list(tab, this.companyId());
  }

  /**
   * The term filters the loaded surveys at once, and the request brings the list up to date behind
   * it.
   */
  protected onSearch(term: string): void {
    this.searchTerm.set(term);
    this.loadSurveys();
  }

  /** The parameter leaves the address, so that a reload does not open the dialog again. */
  private openFromAddress(params: Params): void {
    // Handles one parameter at a time, the details first. If both are present, removing the first
    // changes the parameters, and the next delivery opens the results.
    const name = ['surveyDetailId', 'surveyResultsId'].find((one) => params[one]);
    if (!name) return;
    (name === 'surveyDetailId' ? this.showSurveyDetail : this.showSurveyResults).set(Number(params[name]));
    // A null value together with 'merge' removes this one parameter and keeps the others.
    // Replacing the entry also keeps the back button from returning to the address that opens the
    // dialog.
    void this.router.navigate([], {
      relativeTo: this.route,
      queryParams: { [name]: null },
      queryParamsHandling: 'merge',
      replaceUrl: true,
    });
  }
}
