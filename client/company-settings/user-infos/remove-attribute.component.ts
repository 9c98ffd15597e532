/*
 * Confirms and carries out the deletion of one attribute. The service sends the request and takes
 * the attribute out of the shared list, so this dialog merely reports how it ended. A failure
 * keeps it open with a message.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, inject, input, output, signal } from '@angular/core';
import { CompanyUserAttribute } from '@core/models/people/user-attribute';
import { ApiError } from '@core/request/api-error';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { AlertComponent } from '@kit/panels/alert.component';
import { UserAttributesService } from './user-attributes.service';

/** Deletes an attribute with all its values, and offers to hide a visible one instead. */
@Component({
  selector: 'app-remove-attribute',
  imports: [AlertComponent, DIALOG_PARTS],
  template: `
    <app-modal [width]="500" (close)="closed.emit(null)">
      <app-modal-head>{{ 'dashboard.companySettings.userInfos.removeAttribute' | translate }}</app-modal-head>
      <app-modal-content>
        <p>
          {{
            'dashboard.companySettings.userInfos.removeAttribute.description'
              | translate: { attributeName: attribute().name }
          }}
        </p>
        @if (error()) {
          <app-alert type="danger">{{ error() | translate }}</app-alert>
        }
      </app-modal-content>
      <app-modal-footer>
        @if (attribute().isVisible) {
          <app-button
            text="dashboard.companySettings.userInfos.removeAttribute.deactivate"
            buttonType="textButton"
            [disabled]="isDeleting()"
            (clicked)="closed.emit('hide')"
          />
        }
        <app-button
          class="danger"
          text="dashboard.companySettings.userInfos.removeAttribute.submit"
          buttonType="containedButton"
          [loading]="isDeleting()"
          (clicked)="removeAttribute()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  styleUrl: '../dialog-form.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class RemoveAttributeComponent {
  readonly attribute = input.required<CompanyUserAttribute>();
  /**
   * `hide` is a request to the parent, as nothing is hidden here. Null means that the dialog was
   * closed without a choice.
   */
  readonly closed = output<'removed' | 'hide' | null>();
  private readonly service = inject(UserAttributesService);
  private readonly lifetime = inject(DestroyRef);

  /**
   * Also disables the button for hiding, so that choice cannot be made while a deletion is
   * running.
   */
  protected readonly isDeleting = signal(false);
  protected readonly error = signal('');

  protected async removeAttribute(): Promise<void> {
    this.isDeleting.set(true);
    // Takes away the message of a former try, which would otherwise stand beside the running one.
    this.error.set('');
    const answer = await this.service.removeAttribute(this.attribute());
    this.isDeleting.set(false);
    if (answer instanceof ApiError) {
      // One refusal has a text of its own; other codes share the `Unknown` key. So `no_permission`
      // leads to `deleteError.noPermission`.
      const reason = answer.shortMessage === 'no_permission' ? 'noPermission' : 'Unknown';
      const refusal = `dashboard.companySettings.userInfos.deleteError.${reason}`;
      // The key is passed as the alternative, so the error can supply its own text.
      this.error.set(answer.textOr(refusal));
    } else if (!this.lifetime.destroyed) this.closed.emit('removed');
  }
}
