/*
 * Lets an administrator create a role, or change the name, global mark and permissions of an
 * existing one. The role input is copied into writable signals, so the form's edits leave the role
 * itself alone until they are stored. The rules on which flags may change live in role-flags and
 * are applied here to the flags and the administrator's own rights. Saving creates a role without
 * an id directly; for others it fetches the current roles first and lays the edits over the latest
 * state. Success closes the dialog, and a refusal becomes a notice while the form stays open.
 */
import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import { FormsModule } from '@angular/forms';
import { PermissionsService } from '@api/company/permissions.service';
import { DialogMessageKind } from '@core/dialogs/dialog-message';
import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import { MarketplaceToolsEnum } from '@base/protocol/companies';
import { type Permission, PERMISSIONS } from '@core/models/company/permissions';
import { Role } from '@core/models/company/role';
import { ApiError } from '@core/request/api-error';
import { CheckboxComponent } from '@kit/controls/checkbox.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { findLatest, GONE, injectSharedEdits } from '@kit/modal/shared-edits';
import { RoleNamePipe } from '@widgets/role-picker/role-name.pipe';
import { firstValueFrom, type Observable } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import {
  fieldsOf,
  flagsOf,
  isAdminPermission,
  isRestriction,
  mayToggle,
  permissionsWith,
  type RoleFields,
  roleWith,
  withFlags,
} from './role-flags';

/**
 * The values have two uses in handleError: they are compared with the short message of a refusal,
 * and they end the translation key of its text. Changing one breaks both unless the server's code
 * and the text's key change with it.
 */
export enum RoleErrorCode {
  Unknown = 'unknown',
  NoPermission = 'no_permission',
  InvalidOrMissingName = 'invalid_or_missing_name',
  MissingValues = 'missing_values',
  OwnPermissions = 'own_permissions',
  SuperiorHolder = 'superior_holder',
}

const TEXTS = 'dashboard.companySettings.permissions';

/** Shows a role, and edits a copy of it unless it is built in. */
@Component({
  selector: 'app-role-dialog',
  imports: [
    CheckboxComponent,
    DIALOG_PARTS,
    FocusOnInitDirective,
    FormRedirectionGuardComponent,
    FormsModule,
    LabelInputComponent,
    RoleNamePipe,
  ],
  templateUrl: './role-dialog.component.html',
  styleUrl: '../dialog-form.css',
  styles: `
    fieldset {
      display: grid;
      grid-template-columns: repeat(auto-fill, minmax(240px, 1fr));
      gap: var(--space-3) var(--space-4);
    }

    legend {
      padding: var(--space-3) 0;
      color: var(--text);
      font: var(--type-heading);
    }

    .links {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      margin-inline-end: auto;
      color: var(--text-faint);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class RoleDialogComponent {
  /** A new role has no id. */
  readonly role = input.required<Role>();
  readonly closed = output<void>();
  private readonly admin = inject(CompanySettingsService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly rolesApi = inject(PermissionsService);
  private readonly lifetime = inject(DestroyRef);

  /**
   * The administrator's own rights, not those of the role being shown. They decide which flags can
   * be changed and what setAll reaches.
   */
  protected readonly held = this.admin.permissions;
  /**
   * This signal and the two below start from the role and can be overwritten by the form. A new
   * role input resets them and drops what was edited.
   */
  protected readonly name = linkedSignal(() => this.role().name);
  protected readonly isGlobal = linkedSignal(() => this.role().global);
  protected readonly flags = linkedSignal(() => flagsOf(this.role().permissions));
  protected readonly isSaving = signal(false);
  /**
   * Each field of RoleFields is paired with the label that names it in the form. Granted rights
   * and login restrictions are separate fields, so that the restrictions can be treated as a group
   * of their own.
   */
  private readonly edits = injectSharedEdits<RoleFields>(
    {
      name: `${TEXTS}.newModal.name.label`,
      global: `${TEXTS}.newModal.global`,
      granted: `${TEXTS}.newModal.headUserPermission`,
      barred: `${TEXTS}.newModal.headLoginPermission`,
    },
    // Two administrators could each bar some ways to log in, and together all.
    [['barred']],
  );
  /**
   * Read once when the dialog is created, so a later change of the selected company does not alter
   * the list.
   */
  private readonly hasCalls = this.admin.selectedCompany().hasMarketplaceTool(MarketplaceToolsEnum.Voip);
  /**
   * Each flag lands in at most one list, as the prefixes 'admin' and 'restriction' exclude each
   * other. Leaving out createVoipCalls only hides its control: the flags signal still has it if
   * the role does, and saving keeps it.
   */
  protected readonly lists = [
    {
      heading: `${TEXTS}.newModal.headUserPermission`,
      flags: PERMISSIONS.filter(
        (flag) =>
          !isAdminPermission(flag) && !isRestriction(flag) && (this.hasCalls || flag !== 'createVoipCalls'),
      ),
    },
    { heading: `${TEXTS}.newModal.headAdminPermission`, flags: PERMISSIONS.filter(isAdminPermission) },
    { heading: `${TEXTS}.newModal.headLoginPermission`, flags: PERMISSIONS.filter(isRestriction) },
  ];

  protected textOf(flag: Permission): string {
    return `${TEXTS}.properties.${flag}`;
  }

  /**
   * The signals are read on each call, so ticking two login restrictions at once makes the third
   * unavailable in the template.
   */
  protected mayToggle(flag: Permission): boolean {
    return this.role().editable && mayToggle(this.flags(), flag, this.held());
  }

  protected set(changed: readonly Permission[], isSet: boolean): void {
    this.flags.update((flags) => withFlags(flags, changed, isSet));
  }

  /**
   * Touches only flags that the administrator holds; others keep their state whether isSet is true
   * or false. Held restrictions are included, and withFlags skips one that would block the last
   * login.
   */
  protected setAll(isSet: boolean): void {
    this.set([...flagsOf(this.held())], isSet);
  }

  /**
   * An ApiError keeps the dialog open and shows a notice, false keeps it open silently, and true
   * or a Role closes it. The destroyed check matters because the dialog can go away during the
   * requests, and emitting from a destroyed output throws.
   */
  protected async save(): Promise<void> {
    this.isSaving.set(true);
    const answer = await this.storeEdits();
    this.isSaving.set(false);
    if (answer instanceof ApiError) this.handleError(answer);
    else if (answer && !this.lifetime.destroyed) this.closed.emit();
  }

  /** False if the user turns back to the form. */
  private async storeEdits(): Promise<boolean | Role | ApiError> {
    const role = this.role();
    // Copying the role first keeps its id and the fields that the form does not show. The former
    // permissions are passed along so that names unknown to this client survive.
    const edited = Object.assign(new Role(), role, {
      name: this.name().trim(),
      global: this.isGlobal(),
      permissions: permissionsWith(this.flags(), role.permissions),
    });
    if (!role.id) return this.store(edited);
    // The role may have been changed or removed since the dialog opened, so the list is fetched
    // again. A failed lookup arrives as an ApiError and ends the save before anything is written.
    const latest = findLatest(await firstValueFrom(this.rolesApi.get(this.admin.companyId())), role.id);
    if (latest instanceof ApiError) return latest;
    const edits = await this.edits.layOver({
      opened: fieldsOf(role),
      latest: fieldsOf(latest),
      wanted: fieldsOf(edited),
    });
    // Without a merged result nothing is sent. Otherwise the merged fields go onto the latest
    // role, not the opened one, so that its other fields are current.
    return !!edits && this.store(roleWith(latest, edits.record));
  }

  private store({ id, name, permissions, global }: Role): Promise<true | Role | ApiError> {
    const companyId = this.admin.companyId();
    const stored$: Observable<true | Role | ApiError> = id
      ? this.rolesApi.edit(companyId, id, name, permissions, global)
      : this.rolesApi.create(companyId, name, permissions, global);
    return firstValueFrom(stored$);
  }

  private handleError(answer: ApiError): void {
    // Without an answer there is no short message to look up, so this case comes first.
    if (answer.isUnanswered) return this.messages.showError(GlobalErrorKey.NoAnswer);
    const { shortMessage } = answer;
    const code =
      Object.values(RoleErrorCode).find((known: string) => known === shortMessage) ?? RoleErrorCode.Unknown;
    const texts = `${TEXTS}.newModal.error`;
    // GONE is not among the role error codes and would otherwise end up with the text for Unknown.
    const reason = shortMessage === GONE ? 'sharedEdits.gone' : `${texts}.${code}`;
    void this.messages.showNotice(
      DialogMessageKind.error,
      `${texts}.title`,
      reason,
      undefined,
      'dashboard.companySettings.user.wizard.error.actions.ok',
    );
  }
}
