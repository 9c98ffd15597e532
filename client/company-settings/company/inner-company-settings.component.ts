/*
 * Loads an organisation's master data into a form, saves its edits and handles logo changes and
 * deletion. A save first fetches the latest server state and lays the edits over it, then sends up
 * to three independent calls for master data, features and market. Whatever was accepted is
 * reloaded and settled in the form and passed on to the administration service, even if another
 * part was refused. `isBusy` spans saves and logo changes, and refusals end up as messages to the
 * user.
 */
import { ChangeDetectionStrategy, Component, computed, inject, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { CompanyMarket } from '@api/company/company-records';
import { CompanyService } from '@api/company/company.service';
import { ManageService } from '@api/manage/manage.service';
import { orDone } from '@api/steps';
import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import { Company } from '@core/models/company/company';
import { CompanyFeaturesEnum } from '@base/protocol/companies';
import { ApiError } from '@core/request/api-error';
import { injectQuery, type Query } from '@core/request/query';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ButtonComponent } from '@kit/button/button.component';
import { CheckboxComponent } from '@kit/controls/checkbox.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { RadioButtonComponent } from '@kit/controls/radio-button.component';
import { loadedList } from '@kit/lists/loaded-list';
import { injectDialogs } from '@kit/modal/dialogs';
import { injectSharedEdits } from '@kit/modal/shared-edits';
import { FormCare } from '@kit/modal/form-care';
import { CardComponent } from '@kit/panels/card.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SelectBoxComponent } from '@kit/selection/select-box.component';
import { SettingNoticeComponent } from '@kit/settings/setting-notice.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';
import { firstValueFrom, type Observable } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { type CompanyField, CompanyForm, type CompanyRecord, recordOf } from './company-form';
import { reasonOf } from '../refusal.component';
import { LogoChooserComponent } from './logo-chooser.component';

const { ExportUsers, ManagedChannels, Marketplace } = CompanyFeaturesEnum;

const TEXTS = 'dashboard.companySettings.company';
/**
 * Short messages of the server that have a text of their own; `showRefusal` gives others a general
 * one.
 */
const SAVE_ERRORS: Record<string, GlobalErrorKey | undefined> = {
  invalid_request: GlobalErrorKey.DomainBelongsToAnotherOrg,
  invalid_domains: GlobalErrorKey.InvalidDomainEntries,
  invalid_value: GlobalErrorKey.InvalidValue,
  no_permission: GlobalErrorKey.NoPermission,
};

/** The organisation's master data: logo, name, market, storage, features, user limit and domains. */
@Component({
  selector: 'app-inner-company-settings',
  imports: [
    ButtonComponent,
    CardComponent,
    CheckboxComponent,
    FormsModule,
    LabelInputComponent,
    LoadFailedComponent,
    LogoChooserComponent,
    RadioButtonComponent,
    SelectBoxComponent,
    SettingNoticeComponent,
    SettingsPageComponent,
    SpinnerComponent,
    TranslatePipe,
  ],
  templateUrl: './inner-company-settings.component.html',
  styleUrl: '../cards.css',
  styles: ':host { display: contents; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class InnerCompanySettingsComponent {
  private readonly administration = inject(CompanySettingsService);
  private readonly companyApi = inject(CompanyService);
  private readonly manage = inject(ManageService);
  private readonly session = inject(TolvarinService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly translations = inject(TranslateService);
  private readonly dialogs = injectDialogs();
  private readonly query = injectQuery();
  /**
   * Read once, so this instance keeps to its organisation even if another is selected while a call
   * is under way.
   */
  private readonly companyId = this.administration.companyId();
  protected readonly rights = this.administration.permissions;

  protected readonly companyFeatures = [ExportUsers, ManagedChannels, Marketplace];
  protected readonly markets = Object.entries(CompanyMarket).map(([value, text]) => ({ value, text }));
  protected readonly form = new CompanyForm();
  protected readonly hasFailed = signal(false);
  protected readonly hasMarketFailed = signal(false);
  protected readonly isBusy = signal(false);
  /** The values that were last saved: the notice stands until they change. */
  protected readonly savedValues = signal<object | null>(null);

  private readonly edits = injectSharedEdits<CompanyRecord>(
    {
      name: `${TEXTS}.name.title`,
      quota: `${TEXTS}.storage.title`,
      maxUsers: `${TEXTS}.userLimit.title`,
      domain: `${TEXTS}.domain.allowDomainsListDisabled.title`,
      features: `${TEXTS}.features.title`,
      market: `${TEXTS}.market.title`,
    },
    [['market']],
  );
  /**
   * Looks at the edited features, so ticking Marketplace counts before it is saved. Both rights
   * are needed as well.
   */
  private readonly mayListModules = computed(
    () =>
      this.rights().adminMarketplaceAccess &&
      this.rights().adminAddOrganisations &&
      this.form.values().features.includes(Marketplace),
  );
  protected readonly modules = loadedList(() =>
    this.mayListModules()
      ? this.manage.listMarketplaceModules(this.companyId, this.session.userLanguage)
      : null,
  );

  constructor() {
    // The condition is false during a save or logo change, even though the edits still differ from
    // the stored values then.
    inject(FormCare).askWhile(() => this.form.isEdited() && !this.isBusy());
    void this.load();
  }

  /** True if the organisation came. */
  protected async load(query: Query = this.query): Promise<boolean> {
    this.hasFailed.set(false);
    // Both requests run side by side. A failed market sets its own flag and leaves the result
    // alone, so the organisation can still be shown.
    const [company] = await Promise.all([
      query(this.companyApi.info(this.companyId)),
      this.loadMarket(query),
    ]);
    if (company instanceof ApiError) this.hasFailed.set(true);
    else this.form.company.set(company);
    return !this.hasFailed();
  }

  protected async loadMarket(query: Query = this.query): Promise<void> {
    // Without this right the stored market stays null, and `saveEdits` likewise takes null as the
    // latest one, so no difference arises between them.
    if (!this.rights().adminEditCompanyMarket) return;
    const market = await query(this.companyApi.getCompanyMarket(this.companyId));
    this.hasMarketFailed.set(market instanceof ApiError);
    if (!(market instanceof ApiError)) this.form.storedMarket.set(market);
  }

  protected async saveSettings(): Promise<void> {
    // A second click during a save or a logo change does nothing.
    if (this.isBusy()) return;
    this.isBusy.set(true);
    this.savedValues.set(null);
    // Read after `saveEdits` has reloaded and settled the form, so these are the values as stored,
    // for example with the name as the server keeps it.
    if (await this.saveEdits()) this.savedValues.set(this.form.values());
    this.isBusy.set(false);
  }

  private async saveEdits(): Promise<boolean> {
    const { form, companyApi, companyId } = this;
    // Kept from before the first await: `settle` later compares with it to spare what is typed
    // while the calls run.
    const sent = form.values();
    const [company, market] = await Promise.all([
      firstValueFrom(companyApi.info(companyId)),
      this.rights().adminEditCompanyMarket ? firstValueFrom(companyApi.getCompanyMarket(companyId)) : null,
    ]);
    if (company instanceof ApiError) return this.showRefusal(company);
    // If the market can't be fetched, the one already stored in the form stands in, so the failure
    // doesn't look like a change made by someone else.
    const latest = recordOf(company, market instanceof ApiError ? form.storedMarket() : market);
    // Works on three states: what the user started from, what the server has now and what the user
    // wants. Without a result nothing is sent and the save counts as not done.
    const edits = await this.edits.layOver({ opened: form.opened(), latest, wanted: form.wanted() });
    if (!edits) return false;

    // What remains after taking out features and market belongs to the one `edit` call. A single
    // change among it sends name, quota, limit and domains together.
    const { features, market: newMarket, ...masterData } = edits.changes;
    const accepted: CompanyField[] = [];
    // Without a call there is nothing to refuse, so the fields count as accepted. An edit that
    // changes nothing, such as "1,50" over a stored 1.5, is then dropped as well.
    const send = async (call$: Observable<unknown> | null, ...fields: CompanyField[]) => {
      const answer = call$ && (await firstValueFrom(call$));
      if (answer instanceof ApiError) return this.showRefusal(answer);
      accepted.push(...fields);
      return true;
    };
    const { name, quota, maxUsers, domain } = edits.record;
    // Values come from the merged record, not from the form. For the domains, "grid.example"
    // emptied gives an empty string, while a list that was empty before gives null.
    const changes = {
      ...{ managerId: this.session.userInfo!.id, name, quota, maxUsers },
      // An emptied list is sent: left out, the server would keep its domains.
      domain: domain || (latest.domain ? '' : null),
    };
    // The calls don't depend on each other: a refused domain list doesn't keep the features from
    // being saved.
    const results = await Promise.all([
      send(
        Object.keys(masterData).length ? companyApi.edit(companyId, changes) : null,
        ...(['name', 'quota', 'hasLimit', 'limit', 'domain'] as const),
      ),
      send(features ? companyApi.assignCompanyFeatures(companyId, features) : null, 'features'),
      send(
        newMarket ? companyApi.setCompanyMarket(companyId, newMarket.market, newMarket.marketOther) : null,
        ...(['market', 'marketOther'] as const),
      ),
    ]);
    // What was saved shows in other places too, also once the page is left.
    if (accepted.length && (await this.load(firstValueFrom))) {
      // Comes after the load, since dropping the edits earlier would bring the old stored values
      // back into the fields for a moment. If the load fails, the edits stay.
      form.settle(sent, accepted);
      this.administration.updateCompany(form.company());
      if (features) this.modules.reload();
    }
    // One refusal is enough to withhold the saved notice, although the accepted parts are kept.
    return results.every(Boolean);
  }

  /**
   * An arrow function, so that it keeps `this` when handed on as a value. It resolves to the text
   * of the refusal, or to undefined once the logo is stored.
   */
  protected readonly storeLogo = async (logo: string): Promise<string | undefined> => {
    const refusal = await this.changeLogo(logo);
    return refusal instanceof ApiError ? String(this.translations.instant(...reasonOf(refusal))) : undefined;
  };

  protected async resetLogo(): Promise<void> {
    const refusal = await this.changeLogo(false);
    if (refusal instanceof ApiError) this.showRefusal(refusal);
  }

  protected async deleteCompany(): Promise<void> {
    await this.dialogs.confirm({
      title: 'dashboard.companySettings.company.delete.modal.title',
      message: 'dashboard.companySettings.company.delete.modal.description',
      parameters: { name: this.form.company().name },
      confirm: 'dashboard.companySettings.company.delete.modal.delete',
      danger: true,
      action: async () => {
        // The action returns true after a refusal too, because `afterDeletion` reports that one
        // itself.
        await this.afterDeletion(await firstValueFrom(this.companyApi.deleteCompany(this.companyId)));
        return true;
      },
    });
  }

  /** Takes a picture as a data address, or false for the usual logo. */
  private async changeLogo(logo: string | false): Promise<ApiError | undefined> {
    this.isBusy.set(true);
    // Must be read before the request: `isNew` recognises a finished change by an address that
    // differs from this one.
    const former = this.form.company().logoUrl;
    const isNew = (company: Company) => company.logoUrl !== former;
    const change$ = this.companyApi.changeLogo(this.companyId, logo);
    const answer = await firstValueFrom(
      change$.pipe(orDone(() => this.companyApi.info(this.companyId), isNew)),
    );
    this.isBusy.set(false);
    if (answer instanceof ApiError) return answer;
    // The answer is either the new address or a whole organisation as `info` returns it.
    const logoUrl = answer instanceof Company ? answer.logoUrl : answer;
    // A new object is needed, as a signal ignores being set to the same one. Only the address is
    // replaced, so the other stored values and the edits stay as they are.
    this.form.company.update((company) => Object.assign(new Company(), company, { logoUrl }));
    this.administration.changeCompany(this.companyId, () => ({ logoUrl }));
    return undefined;
  }

  private async afterDeletion(answer: true | ApiError): Promise<void> {
    // Only a failed answer leads to the extra question. If the organisation is gone from the list,
    // the failure is treated as a success.
    if (answer instanceof ApiError && !(await this.isGone())) {
      const isProtected = answer.shortMessage === 'invalid_request';
      const refusal = isProtected ? GlobalErrorKey.NotDeletableCompany : GlobalErrorKey.CompanyDeletionFailed;
      return this.messages.showFailure(answer, refusal);
    }
    this.administration.removeLoadedCompany(this.companyId);
    // The user may have selected another organisation in the meantime, and that selection must
    // stay.
    if (this.administration.companyId() === this.companyId) void this.administration.setSelectedCompany(null);
  }

  /** Asks the server, as the deletion may have worked although its answer was lost. */
  private async isGone(): Promise<boolean> {
    const companies = await firstValueFrom(this.administration.getCompanies());
    // If the list can't be loaded either, the deletion counts as failed and the user sees the
    // first error.
    return !(companies instanceof ApiError) && !companies.some(({ id }) => id === this.companyId);
  }

  /**
   * Returns false so that callers can pass it on as the result of a failed save. An error without
   * a short message is shown as a timeout, an unknown one as a general request error.
   */
  private showRefusal({ shortMessage: error }: ApiError): false {
    const key = error
      ? (SAVE_ERRORS[error] ?? GlobalErrorKey.GeneralRequestError)
      : GlobalErrorKey.TimeoutError;
    this.messages.showError(key, { error: error ?? '' });
    return false;
  }
}
