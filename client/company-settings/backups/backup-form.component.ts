import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import { CompanyService } from '@api/company/company.service';
import { BackupJob } from '@core/models/server/server-administration';
import { ApiError } from '@core/request/api-error';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { findLatest, injectSharedEdits } from '@kit/modal/shared-edits';
import { firstValueFrom } from 'rxjs';
import { hasRequiredValues, namesOf, RecordFieldsComponent } from '../record-form/record-fields.component';
import { RefusalComponent } from '../refusal.component';
import { type BackupDraft, fields } from './backup-fields';

/** Adds a backup job or changes one. */
@Component({
  selector: 'app-backup-form',
  imports: [
    DIALOG_PARTS,
    FocusOnInitDirective,
    FormRedirectionGuardComponent,
    RecordFieldsComponent,
    RefusalComponent,
  ],
  template: `
    <app-form-redirection-guard [visible]="true" [disableAutomaticClosing]="true">
      <app-modal #dialog [width]="500" [allowClose]="false" (close)="closed.emit()">
        <app-modal-head>{{ 'dashboard.companySettings.backup.newModal.title' | translate }}</app-modal-head>
        <app-modal-content
          ><app-record-fields appFocusOnInit [fields]="fields" [(record)]="draft"
        /></app-modal-content>
        <app-modal-footer>
          <div class="foot">
            @if (refusal(); as error) {
              <app-refusal [error]="error" />
            }
            <app-button
              text="dashboard.companySettings.backup.newModal.button.cancel"
              buttonType="textButton"
              [disabled]="isSaving()"
              (clicked)="dialog.closeModal()"
            />
            <app-button
              text="dashboard.companySettings.backup.newModal.button.save"
              buttonType="containedButton"
              [disabled]="!isValid()"
              [loading]="isSaving()"
              (clicked)="save()"
            />
          </div>
        </app-modal-footer>
      </app-modal>
    </app-form-redirection-guard>
  `,
  styleUrl: '../record-form/form-foot.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class BackupFormComponent {
  readonly job = input.required<BackupJob>();
  readonly closed = output<void>();
  private readonly companyApi = inject(CompanyService);
  private readonly lifetime = inject(DestroyRef);

  protected readonly fields = fields;
  protected readonly draft = linkedSignal<BackupDraft>(() => this.job());
  protected readonly isValid = computed(() => hasRequiredValues(this.draft(), fields));
  protected readonly isSaving = signal(false);
  protected readonly refusal = signal<ApiError | null>(null);
  private readonly edits = injectSharedEdits<BackupDraft>(namesOf(fields), [
    ['targetServer', 'targetProtocol', 'targetPort', 'targetUsername', 'targetPassword', 'targetDomain'],
  ]);

  protected async save(): Promise<void> {
    if (this.isSaving()) return;
    this.refusal.set(null);
    this.isSaving.set(true);
    const answer = await this.send(this.draft());
    this.isSaving.set(false);
    if (answer === null) return;
    if (answer instanceof ApiError) this.refusal.set(answer);
    else if (!this.lifetime.destroyed) this.closed.emit();
  }

  /** Null if the user turns back to the form. */
  private async send(wanted: BackupDraft): Promise<BackupJob[] | ApiError | null> {
    const jobOf = (draft: BackupDraft) => Object.assign(new BackupJob(), draft);
    if (wanted.id === null) return firstValueFrom(this.companyApi.addBackup(jobOf(wanted)));
    const latest = findLatest(await firstValueFrom(this.companyApi.getBackupJobs()), wanted.id);
    if (latest instanceof ApiError) return latest;
    const edits = await this.edits.layOver({ opened: this.job(), latest, wanted });
    return edits && firstValueFrom(this.companyApi.editBackup(jobOf(edits.record)));
  }
}
