/*
 * Writes the same attribute values to a group of users in one go. The fields come from the shared
 * attribute service and start empty, since the selected users may hold different values. What is
 * typed gathers in `typed`, and `submit` turns it into one set of values that is sent for the
 * given users. A failure keeps the dialog open with its input, so saving can be repeated.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  inject,
  input,
  output,
  signal,
} from '@angular/core';
import { FormsModule } from '@angular/forms';
import { ManageService } from '@api/manage/manage.service';
import type { User } from '@core/models/people/user';
import { userAttributeMaxLength } from '@core/models/people/user-attribute';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { AlertComponent } from '@kit/panels/alert.component';
import { InfoBannerComponent } from '@kit/panels/info-banner.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { firstValueFrom } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { changeAll, idsOf } from '../users/user-changes';
import { UserAttributesService } from './user-attributes.service';

/** Sets attribute values for several users at once. It closes with true once they are saved. */
@Component({
  selector: 'app-edit-multiple-user-attributes',
  imports: [
    AlertComponent,
    DIALOG_PARTS,
    FormRedirectionGuardComponent,
    FormsModule,
    InfoBannerComponent,
    LabelInputComponent,
    LoadFailedComponent,
    SpinnerComponent,
  ],
  template: `
    @let attributes = service.attributes();
    <app-form-redirection-guard [visible]="true" [disableAutomaticClosing]="true">
      <app-modal [width]="500" (close)="closed.emit(false)">
        <app-modal-head>{{ 'dashboard.chats.sidebar.userSettings.userInfos' | translate }}</app-modal-head>
        <app-modal-content>
          @if (service.hasFailed()) {
            <app-load-failed (retry)="service.reload()" />
          } @else if (!attributes) {
            <app-spinner />
          } @else if (!attributes.length) {
            <p>{{ 'dashboard.companySettings.user.context.userAttributes.noAttributes' | translate }}</p>
          } @else {
            <p>{{ 'dashboard.companySettings.user.context.userAttributes.description' | translate }}</p>
            @let optional = 'dashboard.companySettings.user.newUserModal.optional' | translate;
            @for (attribute of attributes; track attribute.id) {
              <app-label-input
                [id]="'attribute' + attribute.id"
                [label]="attribute.name + ' (' + optional + ')'"
                [maxLength]="maxChars"
                [disabled]="!mayEdit()"
                [ngModel]="typed().get(attribute.id) ?? ''"
                (ngModelChange)="type(attribute.id, $event ?? '')"
              />
            }
            <app-info-banner
              [text]="'dashboard.companySettings.user.context.userAttributes.warning' | translate"
            />
            @if (hasFailed()) {
              <app-alert type="danger">{{
                'dashboard.companySettings.user.context.userAttributes.error' | translate
              }}</app-alert>
            }
          }
        </app-modal-content>
        <app-modal-footer>
          @if (attributes?.length === 0) {
            <app-button
              text="globalError.action.Ok"
              buttonType="containedButton"
              (clicked)="closed.emit(false)"
            />
          } @else {
            <app-button
              text="dashboard.companySettings.user.saveButton"
              buttonType="containedButton"
              [disabled]="!mayEdit() || !typed().size"
              [loading]="isSaving()"
              (clicked)="submit()"
            />
          }
        </app-modal-footer>
      </app-modal>
    </app-form-redirection-guard>
  `,
  styleUrl: '../dialog-form.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class EditMultipleUserAttributesComponent {
  readonly users = input.required<readonly User[]>();
  /**
   * False comes from the close button, and from the OK button that appears when the organisation
   * has no attributes.
   */
  readonly closed = output<boolean>();
  protected readonly service = inject(UserAttributesService);
  private readonly admin = inject(CompanySettingsService);
  private readonly manage = inject(ManageService);
  private readonly lifetime = inject(DestroyRef);

  protected readonly maxChars = userAttributeMaxLength;
  /**
   * Read once when the dialog is created, so saving goes to the organisation it was opened for
   * even if the selection changes meanwhile.
   */
  private readonly companyId = this.admin.companyId();
  /** The touched fields, by attribute id. The others start empty too, and sending them would clear their values. */
  protected readonly typed = signal<ReadonlyMap<number, string>>(new Map());
  protected readonly isSaving = signal(false);
  /**
   * Concerns saving. A failure to load the attributes is `service.hasFailed`, which replaces the
   * fields with a retry panel.
   */
  protected readonly hasFailed = signal(false);
  /**
   * Follows the current permissions, and both the fields and the save button depend on it.
   */
  protected readonly mayEdit = computed(() => this.admin.permissions().adminRenameUsers);

  /**
   * Puts a new map in place of the old one, because a signal compares by reference: changing the
   * old map would notify nobody, and the save button would stay disabled. A field that was typed
   * in and emptied again stays in the map with an empty text.
   */
  protected type(id: number, value: string): void {
    this.typed.update((typed) => new Map(typed).set(id, value));
  }

  /**
   * Sends the touched fields for the given users, and may be repeated after a failure because
   * `typed` is left as it is.
   */
  protected async submit(): Promise<void> {
    this.isSaving.set(true);
    this.hasFailed.set(false);
    // If "Sales" is typed for attribute 3, and attribute 7 is typed in and emptied again, this
    // gives `{ id: 3, value: 'Sales' }` and `{ id: 7, value: '' }`. The second clears the value of
    // 7, while an untouched attribute 9 is not sent.
    const values = [...this.typed()].map(([id, value]) => ({ id, value }));
    const answer = await changeAll(this.manage, this.companyId, idsOf(this.users()), (ids) => {
      // Built from the ids that `changeAll` passes in, not from all users, so a call covers just
      // the users it was given. For the ids 11 and 12 it gives `{ 11: values, 12: values }`.
      const byUser = Object.fromEntries(ids.map((id) => [id, values]));
      return firstValueFrom(this.manage.setUsersAttributesValues(this.companyId, byUser));
    });
    this.isSaving.set(false);
    // Anything other than true counts as a failure. The destroyed check comes after it because the
    // dialog may have gone while the request ran, and an output must not emit after that.
    if (answer !== true) this.hasFailed.set(true);
    else if (!this.lifetime.destroyed) this.closed.emit(true);
  }
}
