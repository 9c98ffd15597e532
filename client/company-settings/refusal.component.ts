import { ChangeDetectionStrategy, Component, input } from '@angular/core';
import type { ApiError } from '@core/request/api-error';
import { AlertComponent } from '@kit/panels/alert.component';
import { TranslatePipe } from '@ngx-translate/core';

/** The text for a failure that the screen has no words of its own for: the server's reason, or that it gave no answer. */
export function reasonOf({ message, shortMessage }: ApiError): [key: string, parameters: object] {
  if (shortMessage === 'no_permission') return ['globalError.NoPermission.message', {}];
  const error = message ?? shortMessage;
  return [error ? 'globalError.RequestFailed.message' : 'globalError.TimeoutError.message', { error }];
}

/** Says why a change was not made. */
@Component({
  selector: 'app-refusal',
  imports: [AlertComponent, TranslatePipe],
  template: `
    @let reason = reasonOf(error());
    <app-alert type="danger">{{ text() ?? reason[0] | translate: reason[1] }}</app-alert>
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
