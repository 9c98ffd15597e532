import { ChangeDetectionStrategy, Component, DestroyRef, inject, output, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { ApiError } from '@core/request/api-error';
import { ButtonEnum } from '@kit/button/button-styles';
import { ButtonComponent } from '@kit/button/button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import {
  ModalContentComponent,
  ModalFooterComponent,
  ModalHeadComponent,
} from '@kit/modal/modal-slots.component';
import { ModalComponent } from '@kit/modal/modal.component';
import { AlertComponent } from '@kit/panels/alert.component';
import { TranslatePipe } from '@ngx-translate/core';
import { CompanySettingsService } from '../company-settings.service';

@Component({
  selector: 'app-new-company',
  imports: [
    AlertComponent,
    ButtonComponent,
    FocusOnInitDirective,
    FormsModule,
    LabelInputComponent,
    ModalComponent,
    ModalContentComponent,
    ModalFooterComponent,
    ModalHeadComponent,
    TranslatePipe,
  ],
  template: `
    <app-modal [width]="500" (close)="closed.emit()">
      <app-modal-head>{{ 'dashboard.companySettings.newCompany.title' | translate }}</app-modal-head>
      <app-modal-content>
        <p>{{ 'dashboard.companySettings.newCompany.description' | translate }}</p>
        <app-label-input
          appFocusOnInit
          required
          name="companyName"
          [label]="'dashboard.companySettings.newCompany.placeholder' | translate"
          [(ngModel)]="name"
          (enter)="addCompany()"
        />
        @if (hasFailed()) {
          <app-alert type="danger">{{ 'dashboard.companySettings.newCompany.failed' | translate }}</app-alert>
        }
      </app-modal-content>
      <app-modal-footer>
        <app-button
          text="dashboard.companySettings.newCompany.create"
          [buttonType]="looks.ContainedButton"
          [disabled]="!name()"
          [loading]="isSaving()"
          (clicked)="addCompany()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  styles: `
    app-modal-content {
      display: grid;
      gap: var(--space-3);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class NewCompanyComponent {
  readonly closed = output<void>();
  private readonly admin = inject(CompanySettingsService);
  private readonly lifetime = inject(DestroyRef);

  protected readonly looks = ButtonEnum;
  protected readonly name = signal('');
  protected readonly isSaving = signal(false);
  protected readonly hasFailed = signal(false);

  protected async addCompany(): Promise<void> {
    if (!this.name() || this.isSaving()) return;
    this.isSaving.set(true);
    this.hasFailed.set((await this.admin.createCompany(this.name())) instanceof ApiError);
    this.isSaving.set(false);
    if (!this.hasFailed() && !this.lifetime.destroyed) this.closed.emit();
  }
}
