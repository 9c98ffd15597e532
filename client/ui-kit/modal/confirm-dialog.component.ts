import { ChangeDetectionStrategy, Component, input, output, signal } from '@angular/core';
import { ApiError } from '@core/request/api-error';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom, from, type ObservableInput } from 'rxjs';

import { injectDialogError } from './dialog-error';
import { ModalConfirmationComponent } from './modal-confirmation.component';

/** All texts are translation keys. */
export interface Question {
  title?: string;
  message: string;
  /** Values for the placeholders of title and message. */
  parameters?: Record<string, unknown>;
  /** A verb, such as "Delete". */
  confirm: string;
  cancel?: string;
  /** Marks the confirming button as destructive. */
  danger?: boolean;
  /**
   * Runs on confirmation, with the buttons locked. Unless it yields true, the dialog stays and shows `failure`, or that the
   * outcome is unknown.
   */
  action?: () => ObservableInput<unknown>;
  failure?: string | ((result: unknown) => string);
}

/** What `Dialogs.confirm` shows. */
@Component({
  selector: 'app-confirm-dialog',
  imports: [ModalConfirmationComponent, TranslatePipe],
  template: `
    @let asked = question();
    <app-modal-confirmation
      [title]="asked.title | translate: asked.parameters"
      [message]="asked.message | translate: asked.parameters"
      [confirmButtonText]="asked.confirm"
      [rejectButtonText]="asked.cancel ?? 'globalError.action.Cancel'"
      [danger]="!!asked.danger"
      [allowClose]="true"
      [busy]="isRunning()"
      [error]="error() | translate"
      (confirmed)="confirm()"
      (rejected)="closed.emit(false)"
    />
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ConfirmDialogComponent {
  readonly question = input.required<Question>();
  readonly closed = output<boolean>();

  protected readonly isRunning = signal(false);
  protected readonly error = injectDialogError();

  protected async confirm(): Promise<void> {
    const { action, failure = 'globalError.RequestFailed.title' } = this.question();
    if (!action) return this.closed.emit(true);
    this.isRunning.set(true);
    this.error.set('');
    const result = await firstValueFrom(from(action())).catch((error: unknown) => {
      console.error('[ERROR] ConfirmDialogComponent.confirm the action threw', error);
    });
    this.isRunning.set(false);
    if (result === true) return this.closed.emit(true);
    const refusal = typeof failure === 'string' ? failure : failure(result);
    this.error.set(result instanceof ApiError ? result.textOr(refusal) : refusal);
  }
}
