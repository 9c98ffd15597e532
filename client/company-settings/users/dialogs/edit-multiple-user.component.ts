/*
 * Edits one property of the chosen members in a dialog, with the picker and the way of saving
 * depending on `whatToEdit`. For one person, the current groups or roles are preselected, and
 * `sendFor` lays the changes over the latest state. For several people, the picked entries are
 * added to what they have or replace it, as the checkbox says. Validity is sent in the same way
 * for one or many. `save` hands `send` to `changeAll`, shows a refusal if there is one, and
 * otherwise closes.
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
import { ManageService } from '@api/manage/manage.service';
import { layEdits } from '@base/lay-edits';
import type { User } from '@core/models/people/user';
import { UserGroup } from '@core/models/people/user-group';
import { ApiError } from '@core/request/api-error';
import { AvatarWrapperComponent } from '@kit/avatar/avatar-wrapper.component';
import { CheckboxComponent } from '@kit/controls/checkbox.component';
import { loadedList } from '@kit/lists/loaded-list';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { AlertComponent } from '@kit/panels/alert.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { UserRolePickerComponent } from '@widgets/role-picker/user-role-picker.component';
import { UserPickerComponent } from '@widgets/user-picker/user-picker.component';
import { CompanySettingsService } from '../../company-settings.service';
import { RefusalComponent } from '../../refusal.component';
import { changeAll, idsOf, isSameEnd, UserChanges } from '../user-changes';
import { ValidityFieldComponent } from '../validity-field.component';

/**
 * Selects the content, the title and the request. A new kind needs a branch in each of them.
 */
export type WhatToEdit = 'userGroups' | 'userRoles' | 'userValidity';

/** Changes the contact groups, the roles or the validity of one or several members. */
@Component({
  selector: 'app-edit-multiple-user',
  imports: [
    AlertComponent,
    AvatarWrapperComponent,
    CheckboxComponent,
    DIALOG_PARTS,
    LoadFailedComponent,
    RefusalComponent,
    SpinnerComponent,
    UserPickerComponent,
    UserRolePickerComponent,
    ValidityFieldComponent,
  ],
  template: `
    @let isGroups = whatToEdit() === 'userGroups';
    <app-modal
      [width]="whatToEdit() === 'userValidity' ? 600 : 800"
      [minHeight]="300"
      [allowClose]="!isLoading()"
      (close)="closed.emit()"
    >
      <app-modal-head>{{ title() | translate }}</app-modal-head>
      <app-modal-content>
        <div class="people">
          <app-avatar-wrapper [items]="selectedUsers()" />
          @if (onlyUser(); as user) {
            <b class="cut" dir="auto">{{ user.name }}</b>
          }
        </div>
        @if (whatToEdit() === 'userValidity') {
          <app-validity-field
            [users]="selectedUsers()"
            [expiry]="expiry()"
            (expiryChange)="expiry.set($event); hasChosenEnd.set(true)"
          />
          @if (endsDiffer()) {
            <app-alert>{{ 'dashboard.companySettings.user.editValidity.differs' | translate }}</app-alert>
          }
        } @else {
          @if (groups.isLoading()) {
            <app-spinner />
          } @else if (groups.hasFailed()) {
            <app-load-failed (retry)="groups.reload()" />
          } @else if (isGroups) {
            <app-user-picker
              class="picker"
              [companyId]="companyId"
              userPickerEndpoints="user-group-wizard"
              [showChips]="false"
              [showUserGroups]="true"
              [showUsers]="false"
              [(selectedGroups)]="selectedGroups"
            />
          } @else {
            <app-user-role-picker class="picker" [companyId]="companyId" [(selectedRoles)]="selectedRoles" />
          }
          @if (!onlyUser()) {
            <div>
              <app-checkbox
                [text]="
                  (isGroups
                    ? 'dashboard.companySettings.user.editContactGroups.toggle'
                    : 'dashboard.companySettings.user.editUserRoles.toggle'
                  ) | translate
                "
                [(isSelected)]="shouldReplace"
              />
              <p>
                {{
                  (isGroups
                    ? 'dashboard.companySettings.user.editContactGroups.popover'
                    : 'dashboard.companySettings.user.editUserRoles.popover'
                  ) | translate
                }}
              </p>
            </div>
          }
        }
        @if (refusal(); as error) {
          <app-refusal [error]="error">{{
            'dashboard.companySettings.user.editMultiple.failed' | translate
          }}</app-refusal>
        }
      </app-modal-content>
      <app-modal-footer>
        <app-button
          text="dashboard.companySettings.user.saveButton"
          buttonType="containedButton"
          [disabled]="!maySave()"
          [loading]="isLoading()"
          (clicked)="save()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  styles: `
    app-modal-content {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: var(--space-3);
    }

    .people {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      padding-block-end: var(--space-3);
      border-block-end: 1px solid var(--line);
    }

    .picker {
      height: clamp(160px, 100vh - 440px, 320px);
    }

    p {
      margin-block-start: var(--space-1);
      color: var(--text-faint);
      font: var(--type-note);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class EditMultipleUserComponent {
  readonly selectedUsers = input.required<User[]>();
  readonly whatToEdit = input.required<WhatToEdit>();
  /** Called after each save, as even a failed one may have changed something. */
  readonly onChange = input.required<() => void>();
  readonly closed = output<void>();
  protected readonly companyId = inject(CompanySettingsService).companyId();
  private readonly manage = inject(ManageService);
  private readonly changes = new UserChanges(this.manage, this.companyId);
  private readonly lifetime = inject(DestroyRef);

  /** The roles or groups of one person are shown and edited. Several people are given the chosen ones. */
  protected readonly onlyUser = computed(() =>
    this.selectedUsers().length === 1 ? this.selectedUsers()[0] : null,
  );
  /**
   * Returns null, and so asks for nothing, unless the groups of a single person are being edited.
   */
  protected readonly groups = loadedList(() => {
    const user = this.onlyUser();
    return user && this.whatToEdit() === 'userGroups'
      ? this.manage.listGroupsByUser(this.companyId, [user.id], { idsOnly: false })
      : null;
  });
  /**
   * Can be changed by the picker, but starts over from the loaded list whenever that changes, so a
   * reload discards what was picked. The entries are copied into `UserGroup` instances.
   */
  protected readonly selectedGroups = linkedSignal(() =>
    this.groups.items().map((group) => Object.assign(new UserGroup(), group)),
  );
  /**
   * A copy, so that picking does not alter the roles of the user object; `sendFor` still needs
   * those as the opened state. For several people it starts empty.
   */
  protected readonly selectedRoles = linkedSignal(() => [...(this.onlyUser()?.roles ?? [])]);
  protected readonly shouldReplace = signal(false);
  /**
   * Takes the first end found among the members, or null if none has one. With one member without
   * an end and a second with one, it shows the second's, which is not true of both.
   */
  protected readonly expiry = linkedSignal(
    () => this.selectedUsers().find((user) => user.membershipExpiry)?.membershipExpiry ?? null,
  );
  /**
   * Set as soon as the field reports a choice. It tells an end that the user picked from one that
   * was merely filled in above.
   */
  protected readonly hasChosenEnd = signal(false);
  protected readonly isLoading = signal(false);
  protected readonly refusal = signal<ApiError | null>(null);
  /**
   * Compares each member with the first, which is enough to find a difference among them.
   */
  protected readonly endsDiffer = computed(() =>
    this.selectedUsers().some(
      (user, _, [first]) => !isSameEnd(user.membershipExpiry, first.membershipExpiry),
    ),
  );
  /**
   * Differing ends need a deliberate choice, or the prefilled end of one member would be given to
   * the rest. For several people, an empty selection is useful only when replacing: with nothing
   * picked and the box unticked, 0 + 0 > 0 is false; with it ticked, saving is allowed and sends
   * an empty list as the replacement.
   */
  protected readonly maySave = computed(() =>
    this.whatToEdit() === 'userValidity'
      ? this.hasChosenEnd() || !this.endsDiffer()
      : (!!this.onlyUser() && !this.groups.isLoading() && !this.groups.hasFailed()) ||
        this.shouldReplace() ||
        this.selectedGroups().length + this.selectedRoles().length > 0,
  );
  protected readonly title = computed(
    () =>
      ({
        userGroups: 'dashboard.companySettings.user.editContactGroups.title',
        userRoles: 'dashboard.companySettings.user.editUserRoles.title',
        userValidity:
          this.selectedUsers().length > 1
            ? 'dashboard.companySettings.user.newUserModal.validity.title.multiple'
            : 'dashboard.companySettings.user.newUserModal.validity.title.single',
      })[this.whatToEdit()],
  );

  protected async save(): Promise<void> {
    // Checked here as well as on the button, so that a second call can't start another save while
    // one is running.
    if (this.isLoading() || !this.maySave()) return;
    this.isLoading.set(true);
    this.refusal.set(
      await changeAll(this.manage, this.companyId, idsOf(this.selectedUsers()), (ids) => this.send(ids)),
    );
    this.isLoading.set(false);
    // The dialog may have been destroyed during the request. Nothing more runs then, as emitting
    // from a destroyed component throws.
    if (this.lifetime.destroyed) return;
    // The first call reads the input signal, the second runs the function it holds. This happens
    // before the refusal is looked at, so the opener can refresh after a partial success too.
    this.onChange()();
    // After a refusal the dialog stays open with the selection kept, ready for another attempt.
    if (this.refusal() === null) this.closed.emit();
  }

  private send(ids: readonly number[]): Promise<ApiError | null> {
    const user = this.onlyUser();
    // Groups and roles of one person take the careful path, since their selection starts from the
    // current state and may also remove entries. The validity of one person goes on to the switch.
    if (user && this.whatToEdit() !== 'userValidity') return this.sendFor(user);
    switch (this.whatToEdit()) {
      case 'userGroups':
        // The last argument decides between replacing the present groups and adding to them; roles
        // work alike.
        return this.changes.setGroups(ids, idsOf(this.selectedGroups()), this.shouldReplace());
      case 'userRoles':
        return this.changes.setRoles(ids, idsOf(this.selectedRoles()), this.shouldReplace());
      case 'userValidity':
        return this.changes.setValidity(ids, this.expiry());
    }
  }

  /** Keeps what others have changed since the dialog opened. */
  private async sendFor({ id, roles }: User): Promise<ApiError | null> {
    const isGroups = this.whatToEdit() === 'userGroups';
    // Read at the moment of saving, because the opened state may be out of date by now. If this
    // fails, nothing is written.
    const latest = await this.changes.read(id, isGroups);
    if (latest instanceof ApiError) return latest;
    // Describes the user's own change as a pair of lists. Opened with groups 1 and 2 and left with
    // 1 and 3, the pair says that 2 was taken away and 3 added, whatever the server holds
    // meanwhile.
    const [opened, wanted] = isGroups
      ? [{ groupIds: idsOf(this.groups.items()) }, { groupIds: idsOf(this.selectedGroups()) }]
      : [{ roleIds: idsOf(roles) }, { roleIds: idsOf(this.selectedRoles()) }];
    // Both sides are filled up from `latest`, so they differ from it at most in the edited list
    // and no other field looks changed by the user.
    const { record } = layEdits({
      opened: { ...latest, ...opened },
      wanted: { ...latest, ...wanted },
      latest,
    });
    // Replaces instead of adding, as the merged record already is the complete list and adding
    // could not take a role away.
    if (!isGroups) return this.changes.setRoles([id], record.roleIds, true);
    // Takes the first refusal from the result. When there is none, destructuring yields undefined,
    // and the default turns it into the null that means success.
    const [refusal = null] = (await this.changes.save(id, latest, record)).values();
    return refusal;
  }
}
