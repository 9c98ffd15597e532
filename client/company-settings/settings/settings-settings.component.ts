/*
 * Loads the settings of the selected organisation into a `SettingsForm`, shows them as searchable
 * cards and saves what was edited. The form holds both the stored and the edited values; this
 * component adds the search, the requests, the dialogs and the outcome shown in the footer. A save
 * first fetches the settings again, lays the edits over them, asks before messages are lost, and
 * then lets the form send each change by itself. That order matters, because the question about
 * lost messages compares the edits with what the server has now, not with what it had when the
 * page was opened.
 */
import { ChangeDetectionStrategy, Component, computed, inject, signal } from '@angular/core';
import { CompanyService } from '@api/company/company.service';
import { prepare, wordScore } from '@base/text/fuzzy-search';
import { ApiError } from '@core/request/api-error';
import { injectQuery } from '@core/request/query';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ButtonComponent } from '@kit/button/button.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { injectSharedEdits } from '@kit/modal/shared-edits';
import { FormCare } from '@kit/modal/form-care';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SettingNoticeComponent } from '@kit/settings/setting-notice.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { injectLateRefusal } from '../late-refusal';
import { SettingCardComponent } from './setting-card.component';
import { settingCards, type SettingKey, type SettingValues } from './setting-cards';
import { SettingsForm } from './settings-form';

const LEAST_SCORE = 0.3;

/** The switches and choices that hold for the whole organisation. */
@Component({
  selector: 'app-settings-settings',
  imports: [
    ButtonComponent,
    LoadFailedComponent,
    SearchInputComponent,
    SettingCardComponent,
    SettingNoticeComponent,
    SettingsPageComponent,
    SpinnerComponent,
    TranslatePipe,
  ],
  template: `
    <app-settings-page title="dashboard.companySettings.settings.title" icon="settings">
      <app-search-input
        [placeholder]="'dashboard.companySettings.settings.search' | translate"
        [focus]="true"
        (searchTermChange)="term.set($event)"
      />
      @if (form(); as form) {
        @for (card of shownCards(); track card.id) {
          <app-setting-card [card]="card" [form]="form" [mayEdit]="mayEdit()" />
        } @empty {
          <p class="empty-state">{{ 'dashboard.companySettings.settings.empty' | translate }}</p>
        }
      } @else if (hasFailed()) {
        <app-load-failed (retry)="load()" />
      } @else {
        <app-spinner />
      }
      <ng-container footer>
        @if (form()?.obstacle(); as obstacle) {
          <app-setting-notice [errorText]="obstacle" [success]="false" />
        } @else {
          <app-setting-notice
            successText="dashboard.companySettings.settings.saved"
            errorText="dashboard.companySettings.settings.refused"
            [success]="outcome()"
          />
        }
        <app-button
          text="dashboard.companySettings.settings.save"
          buttonType="containedButton"
          [disabled]="!maySave()"
          [loading]="isSaving()"
          (clicked)="saveSettings()"
        />
      </ng-container>
    </app-settings-page>
  `,
  styles: ':host { display: contents; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SettingsSettingsComponent {
  private readonly companyApi = inject(CompanyService);
  private readonly translate = inject(TranslateService);
  private readonly query = injectQuery();
  private readonly administration = inject(CompanySettingsService);
  private readonly company = this.administration.selectedCompany;
  /**
   * Read once, so loading and saving stay with the organisation the page was opened for.
   * `shownCards` and `mayEdit` read the signal instead and follow its changes.
   */
  private readonly companyId = this.company().id;

  protected readonly form = signal<SettingsForm | null>(null);
  protected readonly term = signal('');
  protected readonly hasFailed = signal(false);
  protected readonly isSaving = signal(false);
  private readonly wasSaved = signal(false);
  /**
   * Gives each setting the title of the card it stands on, so the controls of one card share a
   * title. The two channel settings are passed as a pair.
   */
  private readonly edits = injectSharedEdits<SettingValues>(
    Object.fromEntries(
      settingCards.flatMap(({ title, controls }) => controls.map(({ key }) => [key, title])),
    ) as Record<SettingKey, string>,
    [['channel_message_ttl_enabled', 'channel_message_ttl_default']],
  );
  private readonly tellLateRefusal = injectLateRefusal();
  private readonly dialogs = injectDialogs();
  private readonly days = new Intl.NumberFormat(inject(TolvarinService).userLanguage, {
    style: 'unit',
    unit: 'day',
    unitDisplay: 'long',
  });
  /**
   * The search text is translated once, when the component is created; typing a term then compares
   * it with these prepared targets without translating again.
   */
  private readonly searchable = settingCards.map((card) =>
    prepare(card, `${this.translate.instant(card.title)} ${this.translate.instant(card.description)}`),
  );

  /**
   * A card has to pass both tests: its score must be above the threshold, and the organisation
   * must be offered it. A card without `isOffered` is offered to every organisation.
   */
  protected readonly shownCards = computed(() =>
    this.searchable
      .filter((target) => wordScore(this.term(), target) > LEAST_SCORE)
      .map(({ item }) => item)
      .filter((card) => card.isOffered?.(this.company()) ?? true),
  );
  protected readonly mayEdit = computed(() => this.company().permissions.adminEditCompanySettings);
  private readonly hasChanges = computed(() => !!this.form()?.changedKeys().length);
  protected readonly maySave = computed(
    () => this.mayEdit() && this.hasChanges() && !this.form()?.obstacle(),
  );
  /**
   * Has three states: false while a refusal stands, true after a complete save, null when there is
   * nothing to tell. `wasSaved` stays true during later edits, so the check for changes is what
   * hides the success notice. Editing a refused setting drops its refusal in `SettingsForm.set`.
   */
  protected readonly outcome = computed(() => {
    if (Object.keys(this.form()?.refusals() ?? {}).length) return false;
    return this.wasSaved() && !this.hasChanges() ? true : null;
  });

  constructor() {
    // Edits count as unsaved here until a save begins; while one is running, the condition is
    // false.
    inject(FormCare).askWhile(() => this.hasChanges() && !this.isSaving());
    void this.load();
  }

  protected async load(): Promise<void> {
    this.hasFailed.set(false);
    const settings = await this.query(this.companyApi.getSettings(this.companyId));
    // The domain check is passed as a function that reads the company signal, so the form's
    // `obstacle` reacts when the domains change. A domain text of nothing but spaces counts as
    // none.
    if (settings instanceof ApiError) this.hasFailed.set(true);
    else this.form.set(new SettingsForm(settings, () => !!this.company().domain.trim()));
  }

  protected async saveSettings(): Promise<void> {
    const form = this.form();
    // A second call during a running save is dropped, so two saves can't send the same edits side
    // by side.
    if (!form || this.isSaving()) return;
    this.isSaving.set(true);
    this.wasSaved.set(await this.saveEdits(form));
    this.isSaving.set(false);
  }

  private async saveEdits(form: SettingsForm): Promise<boolean> {
    // Others may have changed settings since the page was loaded. Without this second request, the
    // form would compare and merge against outdated values.
    const latest = await firstValueFrom(this.companyApi.getSettings(this.companyId));
    if (latest instanceof ApiError) {
      form.refuse(latest);
      this.tellLateRefusal();
      return false;
    }
    // Taken before the next wait, as a mark of what the user wanted at this moment. `rebase`
    // compares the form with it and keeps what was typed while `layOver` was still pending.
    const wanted = form.values();
    const edits = await this.edits.layOver({ opened: form.stored(), latest, wanted });
    if (!edits) return false;
    form.rebase(latest, edits.record, wanted);
    // Has to follow `rebase`, which replaces the stored values that `shortened` compares with.
    // When the user declines, the edits stay in the form and nothing is sent.
    if (!(await this.mayDelete(form))) {
      this.tellLateRefusal();
      return false;
    }
    // `form.save` reads the same values before its first wait, so this copy matches what is sent.
    // It is needed because `value` is encoded for the server: 7 channel days go out as 604800
    // seconds, while the other pages receive the 7.
    const sent = form.values();
    const send = async (key: SettingKey, value: string | number) => {
      const answer = await firstValueFrom(this.companyApi.saveSetting(this.companyId, key, value));
      // The other pages of the administration go by these settings too.
      if (answer === true) this.administration.updateSettings(this.companyId, { [key]: sent[key] });
      return answer;
    };
    const isSaved = await form.save(send);
    // Accepted settings stay saved even when another is refused, so false can also mean a partial
    // success.
    if (!isSaved) this.tellLateRefusal();
    return isSaved;
  }

  /** Messages that are older than a shorter storage time go at once, for the whole organisation. */
  private async mayDelete(form: SettingsForm): Promise<boolean> {
    // A time of 0 lasts forever, so going from 0 to 30 days counts as shorter and is asked about,
    // while going from 30 days to 0 is not. For 2592000 seconds, `daysOf` gives the 30 that the
    // message names.
    const shortened = form.shortened();
    if (!shortened.length) return true;
    const lost = shortened.map((key) =>
      this.translate.instant(`dashboard.companySettings.settings.storage.lost.${key}`, {
        time: this.days.format(form.daysOf(key)),
      }),
    );
    return this.dialogs.confirm({
      title: 'dashboard.companySettings.settings.storage.shorter.title',
      message: 'dashboard.companySettings.settings.storage.shorter.message',
      parameters: { lost: lost.join(' ') },
      confirm: 'dashboard.companySettings.settings.storage.shorter.confirm',
      danger: true,
    });
  }
}
