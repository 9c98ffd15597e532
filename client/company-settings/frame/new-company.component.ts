import { ChangeDetectionStrategy, Component, DestroyRef, inject, output, signal } from '@angular/core';
import { ApiError } from '@core/request/api-error';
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
      [error]="hasFailed() ? 'dashboard.companySettings.newCompany.failed' : ''"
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
  protected readonly hasFailed = signal(false);

  protected async addCompany(): Promise<void> {
    this.isSaving.set(true);
    this.hasFailed.set((await this.admin.createCompany(this.name())) instanceof ApiError);
    this.isSaving.set(false);
    if (!this.hasFailed() && !this.lifetime.destroyed) this.closed.emit();
  }
}
