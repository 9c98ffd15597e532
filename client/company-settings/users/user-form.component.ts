/*
 * Holds the form state for one member and sends it on submit. The fields start from the user
 * input, and attributes and groups are fetched when an existing member is edited. A submit first
 * creates the account if there is none yet, then reads the stored state, lays the form's draft
 * over it and saves the difference between the two through UserChanges. Failures are collected per
 * part and keep the form open, so that the user can submit again.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import { FormsModule } from '@angular/forms';
import { ManageService } from '@api/manage/manage.service';
import type { CreatedUser } from '@api/users/users.service';
import { DialogMessageKind } from '@core/dialogs/dialog-message';
import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import type { User } from '@core/models/people/user';
import { userAttributeMaxLength } from '@core/models/people/user-attribute';
import { UserGroup } from '@core/models/people/user-group';
import { ApiError } from '@core/request/api-error';
import { ButtonComponent } from '@kit/button/button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { ElementInitDirective } from '@kit/directives/element-init.directive';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { loadedList } from '@kit/lists/loaded-list';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { FullscreenModalComponent } from '@kit/modal/fullscreen-modal.component';
import { injectSharedEdits } from '@kit/modal/shared-edits';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { ConvertSizePipe } from '@kit/text/convert-size.pipe';
import { TranslatePipe } from '@ngx-translate/core';
import { UserRolePickerComponent } from '@widgets/role-picker/user-role-picker.component';
import { UserPickerComponent } from '@widgets/user-picker/user-picker.component';
import { firstValueFrom } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { RefusalComponent } from '../refusal.component';
import { UserAttributesService } from '../user-infos/user-attributes.service';
import { draftOf, idsOf, UserChanges, type UserDraft, type UserPart, wholeSecond } from './user-changes';
import { ValidityFieldComponent } from './validity-field.component';

const TEXTS = 'dashboard.companySettings.user.newUserModal';
/**
 * Each code is also the last part of a translation key below the form's error texts, so a code
 * added here needs a text there.
 */
const EXPLAINED_REFUSALS = [
  'no_permission',
  'missing_values',
  'no_manual_account_creation',
  'userlimit_reached',
  'email_not_valid',
  'emailaddress_domain_error',
  'email_address_in_use',
];

/** Creates a member, or edits one. */
@Component({
  selector: 'app-user-form',
  imports: [
    ButtonComponent,
    ConvertSizePipe,
    ElementInitDirective,
    FocusOnInitDirective,
    FormRedirectionGuardComponent,
    FormsModule,
    FullscreenModalComponent,
    LabelInputComponent,
    LoadFailedComponent,
    RefusalComponent,
    SpinnerComponent,
    TranslatePipe,
    UserPickerComponent,
    UserRolePickerComponent,
    ValidityFieldComponent,
  ],
  templateUrl: './user-form.component.html',
  styleUrl: './user-form.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserFormComponent {
  /** Without an id, a new one. */
  readonly user = input.required<User>();
  /** Called whenever something may have been stored. */
  readonly onChange = input.required<() => void>();
  /** Asks whether to remove the user; true once they are removed. */
  readonly remove = input.required<() => Promise<boolean>>();
  readonly closed = output<void>();
  private readonly admin = inject(CompanySettingsService);
  private readonly manage = inject(ManageService);
  protected readonly definitions = inject(UserAttributesService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly lifetime = inject(DestroyRef);
  /**
   * Read once when the form is created, so its requests keep going to the same organisation even
   * if another is chosen meanwhile.
   */
  protected readonly companyId = this.admin.companyId();
  protected readonly permissions = this.admin.permissions();

  protected readonly maxChars = userAttributeMaxLength;
  protected readonly editMode = computed(() => !!this.user().id);
  /**
   * Null means that there is nothing to ask for: a new member has no groups yet, and without the
   * permission to view groups the list is not requested.
   */
  protected readonly groups = loadedList(() =>
    this.editMode() && this.permissions.adminViewCompanyGroups
      ? this.manage.listGroupsByUser(this.companyId, [this.user().id], { idsOnly: false })
      : null,
  );
  protected readonly values = loadedList(() =>
    this.editMode() ? this.manage.listUserAttributes(this.companyId, this.user().id) : null,
  );

  /**
   * These signals can be written by the form's controls, but a new user input sets them back to
   * that user's values.
   */
  protected readonly firstName = linkedSignal(() => this.user().firstName);
  protected readonly lastName = linkedSignal(() => this.user().lastName);
  protected readonly email = linkedSignal(() => this.user().email);
  protected readonly tag = linkedSignal(() => this.user().tag);
  protected readonly expiry = linkedSignal(() => this.user().membershipExpiry);
  protected readonly selectedRoles = linkedSignal(() => this.user().roles);
  /**
   * The loaded groups are copied into new UserGroup objects, so the choice does not share them
   * with the list. When the list arrives, the choice starts again from it.
   */
  protected readonly selectedGroups = linkedSignal(() =>
    this.groups.items().map((group) => Object.assign(new UserGroup(), group)),
  );
  /** Only what was typed is ever sent, so no late or failed answer can empty a value. */
  private readonly typedValues = signal<Record<number, string>>({});
  protected readonly userAttributes = computed(() => {
    const values = new Map(this.values.items().map(({ id, value }) => [id, value]));
    // Merges defined attributes with those the user has a value for, one entry per id. A later
    // entry replaces the name but keeps the place: definitions 1 and 2 with values for 2 and 5
    // give the order 1, 2, 5, with the name of 2 taken from the values.
    const names = new Map(
      [...(this.definitions.attributes() ?? []), ...this.values.items()].map(({ id, name }) => [id, name]),
    );
    // What was typed wins over the stored value. Because ?? passes over null and undefined but not
    // over an empty string, a field the user has emptied stays empty instead of showing the stored
    // value again.
    return [...names].map(([id, name]) => ({
      id,
      name,
      value: this.typedValues()[id] ?? values.get(id) ?? '',
    }));
  });

  protected readonly isLoading = signal(false);
  protected readonly failures = signal<{ part: string; error: ApiError }[]>([]);
  /** Set as soon as the account exists: a second attempt only sends what is still missing. */
  protected readonly result = signal<CreatedUser | null>(null);
  protected readonly displayResult = signal(false);
  /**
   * Blanks alone do not count as a name. The trim serves this test; the signals keep the text as
   * typed.
   */
  protected readonly isValid = computed(() => !!this.firstName().trim() && !!this.lastName().trim());
  private readonly changes = new UserChanges(this.manage, this.companyId);
  /**
   * One label for each field that draft() builds. The email address is missing in both, as this
   * form sends it with the creation request alone.
   */
  private readonly edits = injectSharedEdits<UserDraft>({
    firstName: `${TEXTS}.forename.label`,
    lastName: `${TEXTS}.surname.label`,
    roleIds: `${TEXTS}.permissions`,
    tag: `${TEXTS}.tag.label`,
    expiry: `${TEXTS}.validity.title.single`,
    groupIds: `${TEXTS}.groups`,
    attributes: `${TEXTS}.userInfos`,
  });

  /**
   * Makes a new record instead of changing the old one, since a signal tells its readers nothing
   * when the same object is set again.
   */
  protected type(attributeId: number, value: string): void {
    this.typedValues.update((values) => ({ ...values, [attributeId]: value }));
  }

  protected async onSubmit(): Promise<void> {
    // The loading flag also keeps a second click from creating a second account while the first
    // request is under way.
    if (!this.isValid() || this.isLoading()) return;
    this.isLoading.set(true);
    this.failures.set([]);
    // Takes the id of the edited user, else that of an account made by an earlier attempt, else
    // creates one. If creation gave id 12 and saving then failed, the next submit goes straight to
    // save(12).
    const id = this.user().id || (this.result() ?? (await this.createUser()))?.user.id;
    // Null stands for two cases: no account was created, or the user turned back to the form. An
    // empty map means that all was saved.
    const failed = id ? await this.save(id) : null;
    this.isLoading.set(false);
    // Past this point the component's outputs are used, and emitting one after the component is
    // destroyed throws.
    if (this.lifetime.destroyed) return;
    // Also after a failed creation: only its answer may have been lost.
    this.onChange()();
    if (!failed) return;
    // The key of a failed part becomes the end of a translation key, so each part that save() can
    // report, "all" included, needs a text under notSaved.
    if (failed.size)
      this.failures.set([...failed].map(([part, error]) => ({ part: `${TEXTS}.notSaved.${part}`, error })));
    else if (this.editMode()) this.closed.emit();
    else this.displayResult.set(true);
  }

  protected async delete(): Promise<void> {
    if ((await this.remove()()) && !this.lifetime.destroyed) this.closed.emit();
  }

  /**
   * Describes the state the form asks for. The argument supplies what the form does not know:
   * roles given by the server and attributes that were not typed. Opened attributes 4: "A" and 7:
   * "B" with an emptied field 7 give 4: "A" and 7: "".
   */
  private draft(opened: UserDraft): UserDraft {
    // For a new member an empty choice keeps the roles found on the account, whereas in edit mode
    // it means that all roles are to go.
    const roleIds = idsOf(this.selectedRoles());
    return {
      firstName: this.firstName(),
      lastName: this.lastName(),
      // A server may give newcomers a role by itself.
      roleIds: this.editMode() || roleIds.length ? roleIds : opened.roleIds,
      tag: this.tag(),
      expiry: wholeSecond(this.expiry()),
      groupIds: idsOf(this.selectedGroups()),
      attributes: { ...opened.attributes, ...this.typedValues() },
    };
  }

  /** Null if the user turns back to the form. */
  private async save(id: number): Promise<Map<UserPart | 'all', ApiError> | null> {
    // Read right before saving, so that changes made by others since the form was opened are known
    // and can be told apart from the user's own.
    const latest = await this.changes.read(id, this.permissions.adminViewCompanyGroups);
    // Nothing has been written yet, so the failure is reported for the whole form rather than for
    // one part.
    if (latest instanceof ApiError) return new Map([['all', latest]]);
    // A new member has no earlier version.
    const opened = this.editMode()
      ? draftOf(this.user(), idsOf(this.groups.items()), this.values.items())
      : latest;
    // The groups in opened and wanted both stem from the same loaded list. If that list is
    // missing, both are empty and no removal of groups results from it.
    const edits = await this.edits.layOver({ opened, latest, wanted: this.draft(opened) });
    return edits && this.changes.save(id, latest, edits.record);
  }

  private async createUser(): Promise<CreatedUser | null> {
    const person = {
      firstName: this.firstName(),
      lastName: this.lastName(),
      roleIds: idsOf(this.selectedRoles()),
      email: this.email(),
      companyId: this.companyId,
    };
    const answer = await firstValueFrom(
      this.manage.createUser({ ...person, administrator: false, readOnly: false }),
    );
    if (answer instanceof ApiError) {
      this.handleCreateUserError(answer);
      return null;
    }
    // Has to be set before save() runs, as it is what keeps a repeated submit from creating the
    // account again.
    this.result.set(answer);
    return answer;
  }

  /**
   * Without an answer it is unknown whether the account exists, so a general message is shown
   * instead of a refusal.
   */
  private handleCreateUserError(answer: ApiError): void {
    if (answer.isUnanswered) return this.messages.showError(GlobalErrorKey.NoAnswer);
    const { shortMessage = '' } = answer;
    // A known code such as "email_address_in_use" gets its own text; an unknown or missing one
    // falls back to the general creation error.
    const code = EXPLAINED_REFUSALS.includes(shortMessage) ? shortMessage : 'error_while_creating_user';
    void this.messages.showNotice(DialogMessageKind.error, `${TEXTS}.error.title`, `${TEXTS}.error.${code}`);
  }
}
