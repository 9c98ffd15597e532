/*
 * Asks for the name of a new status and whether it allows notifications, then creates it on the
 * server. The two signals are bound to the form, and `submit` sends their current values. A
 * refusal keeps the dialog open with a text, while success closes it.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, inject, input, output, signal } from '@angular/core';
import { CompanyService } from '@api/company/company.service';
import { ApiError } from '@core/request/api-error';
import { CheckboxComponent } from '@kit/controls/checkbox.component';
import { injectDialogError } from '@kit/modal/dialog-error';
import { NameModalComponent } from '@kit/modal/name-modal.component';
import { firstValueFrom } from 'rxjs';

@Component({
  selector: 'app-add-status',
  imports: [CheckboxComponent, NameModalComponent],
  template: `
    <app-name-modal
      heading="dashboard.companySettings.userStats.addStatusModal.title"
      description="dashboard.companySettings.userStats.addStatusModal.description"
      label="dashboard.companySettings.userStats.addStatusModal.placeholder"
      confirm="dashboard.companySettings.userStats.addStatusModal.buttons.add"
      [error]="error()"
      [isSaving]="isSaving()"
      [canSubmit]="!!name()"
      [(name)]="name"
      (submitted)="submit()"
      (dismissed)="closed.emit()"
    >
      <app-checkbox
        id="notify"
        text="dashboard.companySettings.userStats.addStatusModal.notifications"
        [(isSelected)]="notifications"
      />
    </app-name-modal>
  `,
  styles: `
    app-checkbox {
      margin-block-start: var(--space-3);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class AddStatusComponent {
  readonly companyId = input.required<number>();
  /**
   * Carries no value, so the opener can't tell a created status from a dismissed dialog and has to
   * reload after both.
   */
  readonly closed = output<void>();
  private readonly companyApi = inject(CompanyService);
  private readonly lifetime = inject(DestroyRef);

  protected readonly name = signal('');
  protected readonly notifications = signal(false);
  protected readonly isSaving = signal(false);
  protected readonly error = injectDialogError();

  protected async submit(): Promise<void> {
    this.isSaving.set(true);
    // Removes the text of an earlier attempt, which would otherwise stand beside the running one.
    this.error.set('');
    const answer = await firstValueFrom(
      this.companyApi.createStatus(this.companyId(), this.name(), this.notifications()),
    );
    this.isSaving.set(false);
    // A refusal arrives as a value and not as a thrown error, so it must be told apart here before
    // closing.
    if (answer instanceof ApiError) {
      // Only a name that is already taken has its own text: `status_exists` leads to the key
      // ending in `exists`, any other code to the one ending in `error`.
      const reason = answer.shortMessage === 'status_exists' ? 'exists' : 'error';
      const text = `dashboard.companySettings.userStats.addStatusModal.${reason}`;
      // The dialog may have gone while the request ran, and emitting from an output of a destroyed
      // component throws.
      this.error.set(answer.textOr(text));
    } else if (!this.lifetime.destroyed) this.closed.emit();
  }
}
