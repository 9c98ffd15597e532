import { ChangeDetectionStrategy, Component, input } from '@angular/core';
import type { TextParameters } from '@core/dialogs/global-dialog-message.service';
import { type ApiError, NO_ANSWER } from '@core/request/api-error';
import { GONE } from '@kit/modal/shared-edits';
import { AlertComponent } from '@kit/panels/alert.component';
import { TranslatePipe } from '@ngx-translate/core';

/** The text for a failure that the screen has no words of its own for: the server's reason, or that it gave no answer. */
export function reasonOf(refusal: ApiError): [key: string, parameters: TextParameters] {
  const { isUnanswered, message, shortMessage } = refusal;
  if (isUnanswered) return [NO_ANSWER, {}];
  if (shortMessage === GONE) return ['sharedEdits.gone', {}];
  if (shortMessage === 'own_permissions')
    return ['dashboard.companySettings.permissions.newModal.error.own_permissions', {}];
  if (shortMessage === 'no_permission') return ['globalError.NoPermission.message', {}];
  return ['globalError.RequestFailed.message', { error: message ?? shortMessage }];
}

/** Says why a change was not made, after what the screen says about it. */
@Component({
  selector: 'app-refusal',
  imports: [AlertComponent, TranslatePipe],
  template: `
    @let reason = reasonOf(error());
    <app-alert type="danger"><ng-content /> {{ text() ?? reason[0] | translate: reason[1] }}</app-alert>
  `,
  styles: ':host { display: block; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class RefusalComponent {
  readonly error = input.required<ApiError>();
  /** Translation key, where the screen knows the refusal. */
  readonly text = input<string>();

  protected readonly reasonOf = reasonOf;
}
