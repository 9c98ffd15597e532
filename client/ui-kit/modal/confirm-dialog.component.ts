import { ChangeDetectionStrategy, Component, input, output, signal } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom, from, type ObservableInput } from 'rxjs';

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
  /** Runs on confirmation, with the buttons locked. Unless it yields true, the dialog stays and shows `failure`. */
  action?: () => ObservableInput<unknown>;
  failure?: string;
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
      [error]="hasFailed() ? (asked.failure ?? 'globalError.RequestFailed.title' | translate) : ''"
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
  protected readonly hasFailed = signal(false);

  protected async confirm(): Promise<void> {
    const { action } = this.question();
    if (!action) return this.closed.emit(true);
    this.isRunning.set(true);
    this.hasFailed.set(false);
    const result = await firstValueFrom(from(action())).catch((error: unknown) => {
      console.error('[ERROR] ConfirmDialogComponent.confirm the action threw', error);
    });
    this.isRunning.set(false);
    if (result === true) this.closed.emit(true);
    else this.hasFailed.set(true);
  }
}
