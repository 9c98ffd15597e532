/*
 * Asks for a company name in a dialog and has the settings service create the company. The dialog
 * writes into the name signal, and an empty name blocks submitting. Submitting runs addCompany,
 * which either puts a refusal into the dialog or emits closed; dismissing emits closed too.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, inject, output, signal } from '@angular/core';
import { ApiError } from '@core/request/api-error';
import { injectDialogError } from '@kit/modal/dialog-error';
import { NameModalComponent } from '@kit/modal/name-modal.component';
import { CompanySettingsService } from '../company-settings.service';

@Component({
  selector: 'app-new-company',
  imports: [NameModalComponent],
  template: `
    <app-name-modal
      heading="dashboard.companySettings.newCompany.title"
      description="dashboard.companySettings.newCompany.description"
      label="dashboard.companySettings.newCompany.placeholder"
      confirm="dashboard.companySettings.newCompany.create"
      [error]="error()"
      [canSubmit]="!!name()"
      [isSaving]="isSaving()"
      [(name)]="name"
      (submitted)="addCompany()"
      (dismissed)="closed.emit()"
    />
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class NewCompanyComponent {
  readonly closed = output<void>();
  private readonly admin = inject(CompanySettingsService);
  private readonly lifetime = inject(DestroyRef);

  protected readonly name = signal('');
  protected readonly isSaving = signal(false);
  protected readonly error = injectDialogError();

  protected async addCompany(): Promise<void> {
    this.isSaving.set(true);
    this.error.set('');
    // The callback tells whether this component still exists at the moment it is called, not when
    // the request began.
    const answer = await this.admin.createCompany(this.name(), () => !this.lifetime.destroyed);
    this.isSaving.set(false);
    // A refusal arrives as a value, so the dialog stays open with the typed name for another try.
    // After success the component may already be gone, and emitting from a destroyed output
    // throws.
    if (answer instanceof ApiError)
      this.error.set(answer.textOr('dashboard.companySettings.newCompany.failed'));
    else if (!this.lifetime.destroyed) this.closed.emit();
  }
}
