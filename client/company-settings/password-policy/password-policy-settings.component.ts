/*
 * Shows the password guidelines of one organisation and stores the changed ones. `saved` holds the
 * server's state and `policy` the form; `changedKeys` is the difference between them, and `show`
 * sets both to the same values. The first values come from the selected company if it has them,
 * otherwise from `load`. Saving reads the server again, lays the edits over that, sends one
 * request per changed guideline and shows what was accepted. The result then goes back to
 * `CompanySettingsService`.
 */
import { ChangeDetectionStrategy, Component, computed, inject, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { CompanyService } from '@api/company/company.service';
import { defaultPasswordRestrictions, type PasswordRestrictions } from '@core/models/company/company';
import { ApiError } from '@core/request/api-error';
import { injectQuery, type Query } from '@core/request/query';
import { ButtonComponent } from '@kit/button/button.component';
import { CheckboxComponent } from '@kit/controls/checkbox.component';
import { afterPress } from '@kit/controls/after-press';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { injectSharedEdits } from '@kit/modal/shared-edits';
import { FormCare } from '@kit/modal/form-care';
import { AlertComponent } from '@kit/panels/alert.component';
import { CardComponent } from '@kit/panels/card.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SettingNoticeComponent } from '@kit/settings/setting-notice.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { injectLateRefusal } from '../late-refusal';

/** The length is a text once somebody has typed it. */
type Policy = Omit<Required<PasswordRestrictions>, 'pw_min_length'> & { pw_min_length: number | string };
type Key = keyof Policy;

/**
 * Taken from the defaults, so a guideline that has no default would not be noticed as changed.
 */
const KEYS = Object.keys(defaultPasswordRestrictions) as Key[];
const TEXTS = 'dashboard.companySettings.passwordPolicies';
const OPTIONS = `${TEXTS}.passwordConditions.options`;

/** What the organisation asks of its members' passwords. */
@Component({
  selector: 'app-password-policy-settings',
  imports: [
    AlertComponent,
    ButtonComponent,
    CardComponent,
    CheckboxComponent,
    FormsModule,
    LabelInputComponent,
    LoadFailedComponent,
    SettingNoticeComponent,
    SettingsPageComponent,
    SpinnerComponent,
    ToggleComponent,
    TranslatePipe,
  ],
  templateUrl: './password-policy-settings.component.html',
  styles: `
    p {
      color: var(--text-soft);
      font: var(--type-note);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class PasswordPolicySettingsComponent {
  private readonly admin = inject(CompanySettingsService);
  private readonly companyApi = inject(CompanyService);

  /**
   * `as const` keeps the keys as literal types, so they fit the `key` parameter of `change`.
   */
  protected readonly conditions = [
    { key: 'pw_uppercase_lowercase', id: 'lowerAndUpperCase', text: `${OPTIONS}.upperCaseLowerCase` },
    { key: 'pw_specialchars', id: 'specialChars', text: `${OPTIONS}.specialChars` },
    { key: 'pw_numbers', id: 'numbers', text: `${OPTIONS}.numbers` },
  ] as const;
  private readonly companyId = this.admin.companyId();
  private readonly query = injectQuery();
  /** As the server has it; null until that is known. */
  protected readonly saved = signal<Required<PasswordRestrictions> | null>(null);
  /**
   * Starts with the defaults so that the form has values before the server answers. `saved` tells
   * whether they are real.
   */
  protected readonly policy = signal<Policy>(defaultPasswordRestrictions);
  protected readonly hasFailed = signal(false);
  protected readonly isSaving = signal(false);
  /**
   * Kept apart from `hasValidLength` so that the error does not appear while somebody is still
   * typing. `checkLength` and `save` switch it on, and `change` takes it away once the length is
   * right.
   */
  protected readonly showRangeError = signal(false);
  /** Whether the last save was accepted whole. */
  protected readonly result = signal<boolean | null>(null);

  protected readonly mayEdit = computed(() => this.admin.permissions().adminEditCompanySettings);
  protected readonly isLocked = computed(() => !this.mayEdit() || this.isSaving());
  /**
   * Accepts whole numbers from 8 to 12, both included, also as text. "10" passes; an empty field
   * counts as 0 and fails, and so do "8.5" and "abc".
   */
  protected readonly hasValidLength = computed(() => {
    const length = Number(this.policy().pw_min_length);
    return Number.isInteger(length) && length >= 8 && length <= 12;
  });
  /**
   * Both sides go through `Number`, so a typed "10" equals a saved 10, and true equals 1. While
   * `saved` is null the right side is NaN, which differs from everything, so all keys count as
   * changed.
   */
  protected readonly changedKeys = computed(() =>
    KEYS.filter((key) => Number(this.policy()[key]) !== Number(this.saved()?.[key])),
  );

  private readonly edits = injectSharedEdits<Required<PasswordRestrictions>>({
    pw_restrictions: `${TEXTS}.toggle.active`,
    pw_min_length: `${TEXTS}.passwordLength.label`,
    pw_uppercase_lowercase: `${OPTIONS}.upperCaseLowerCase`,
    pw_specialchars: `${OPTIONS}.specialChars`,
    pw_numbers: `${OPTIONS}.numbers`,
  });
  private readonly tellLateRefusal = injectLateRefusal();

  constructor() {
    // `saved` has to be checked as well, because `changedKeys` is full until the first values are
    // there.
    inject(FormCare).askWhile(() => !!this.saved() && !!this.changedKeys().length && !this.isSaving());
    const known = this.admin.selectedCompany().settings?.password_restrictions;
    if (known) this.show(known);
    else void this.load();
  }

  protected checkLength(): void {
    // The length is judged inside the callback, so what counts is the value at that moment, not at
    // the call.
    afterPress(() => this.showRangeError.set(!this.hasValidLength()));
  }

  /**
   * `saveEdits` passes `firstValueFrom` here in place of the page's own query. A failure leaves
   * `policy` and `saved` untouched.
   */
  protected async load(query: Query = this.query): Promise<void> {
    this.hasFailed.set(false);
    const settings = await query(this.companyApi.getSettings(this.companyId));
    if (settings instanceof ApiError) this.hasFailed.set(true);
    else this.show(settings.password_restrictions);
  }

  protected change<K extends Key>(key: K, value: Policy[K]): void {
    this.policy.update((policy) => ({ ...policy, [key]: value }));
    // The outcome of the last save no longer describes the form once a value has changed.
    this.result.set(null);
    if (this.hasValidLength()) this.showRangeError.set(false);
  }

  /** Switching off hides the length field, so a wrong value in it gives way to the saved one. */
  protected switchGuidelines(isOn: boolean): void {
    // Needs `saved` to be known. With 10 saved and "7" typed, the field goes back to 10, and the
    // hidden value cannot block a later save.
    if (!this.hasValidLength()) this.change('pw_min_length', this.saved()!.pw_min_length);
    this.change('pw_restrictions', isOn);
  }

  protected async save(): Promise<void> {
    // An untouched length is not checked, so a saved value outside the range does not keep the
    // other guidelines from being stored.
    if (this.changedKeys().includes('pw_min_length') && !this.hasValidLength())
      return this.showRangeError.set(true);
    this.isSaving.set(true);
    this.result.set(await this.saveEdits());
    this.isSaving.set(false);
  }

  /** Null if the administrator turns back to the page. */
  private async saveEdits(): Promise<boolean | null> {
    const settings = await firstValueFrom(this.companyApi.getSettings(this.companyId));
    if (settings instanceof ApiError) {
      this.tellLateRefusal();
      return false;
    }
    // The defaults fill the gaps where the server sends null or leaves out a guideline.
    const latest = { ...defaultPasswordRestrictions, ...settings.password_restrictions };
    // The typed length becomes a number here, so that it is compared with numbers and not as text.
    const wanted = { ...this.policy(), pw_min_length: Number(this.policy().pw_min_length) };
    const edits = await this.edits.layOver({ opened: this.saved()!, latest, wanted });
    if (!edits) return null;
    const keys = Object.keys(edits.changes) as Key[];
    // The requests run side by side and can succeed or fail one by one. `answers` keeps the order
    // of `keys`, which the filter below relies on. Switches are sent as 1 or 0.
    const answers = await Promise.all(
      keys.map((key) =>
        firstValueFrom(this.companyApi.saveSetting(this.companyId, key, Number(edits.record[key]))),
      ),
    );
    const accepted = keys.filter((_, index) => answers[index] === true);
    // A refused edit falls back to the server's value. If `pw_numbers` is accepted and
    // `pw_min_length` is not, the form keeps the first and shows the latest length for the second.
    this.show({ ...latest, ...Object.fromEntries(accepted.map((key) => [key, edits.record[key]])) });
    // Without an answer, only the server knows which guidelines are in force.
    if (answers.some((answer) => answer instanceof ApiError && answer.isUnanswered)) {
      // Cleared first, so that `saved` stays null if loading fails too. In that case the update
      // below is left out and no guess is passed on.
      this.saved.set(null);
      await this.load(firstValueFrom);
    }
    if (this.saved()) this.admin.updateSettings(this.companyId, { password_restrictions: this.saved() });
    if (accepted.length < keys.length) this.tellLateRefusal();
    // With nothing to send, 0 equals 0 and the save counts as accepted.
    return accepted.length === keys.length;
  }

  private show(restrictions: PasswordRestrictions | null): void {
    // A null adds nothing to the spread, so the defaults remain.
    const policy = { ...defaultPasswordRestrictions, ...restrictions };
    this.saved.set(policy);
    this.policy.set(policy);
  }
}
