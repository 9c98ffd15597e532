/*
 * Sends the address typed into a name dialog to the server and closes once the partner server has
 * been added. On a failure the dialog stays open with the address still in it, so that the user
 * can correct it or try again. The signals for address, error and sending drive the dialog through
 * its bindings.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, inject, input, output, signal } from '@angular/core';
import { ManageService } from '@api/manage/manage.service';
import { NO_ANSWER } from '@core/request/api-error';
import { injectDialogError } from '@kit/modal/dialog-error';
import { NameModalComponent } from '@kit/modal/name-modal.component';
import { TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';

/** Asks for the address of a partner server, and adds it. */
@Component({
  selector: 'app-add-federation-server',
  imports: [NameModalComponent],
  template: `
    <app-name-modal
      heading="dashboard.companySettings.tolvarinConnect.addServer"
      description="dashboard.companySettings.tolvarinConnect.modalContent"
      label="dashboard.companySettings.tolvarinConnect.inputPlaceholder"
      confirm="dashboard.companySettings.tolvarinConnect.addServer"
      [canSubmit]="!!federationServerUrl()"
      [error]="error()"
      [isSaving]="isSending()"
      [(name)]="federationServerUrl"
      (submitted)="addFederationServer($event)"
      (dismissed)="closed.emit()"
    />
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class AddFederationServerComponent {
  readonly companyId = input.required<number>();
  readonly closed = output<void>();
  private readonly manage = inject(ManageService);
  private readonly translations = inject(TranslateService);
  private readonly lifetime = inject(DestroyRef);

  protected readonly federationServerUrl = signal('');
  protected readonly isSending = signal(false);
  protected readonly error = injectDialogError();

  protected async addFederationServer(url: string): Promise<void> {
    // The message of an earlier attempt goes before the new one starts.
    this.error.set('');
    this.isSending.set(true);
    const answer = await firstValueFrom(this.manage.addFederationServer(this.companyId(), url));
    // The dialog may be gone before the answer comes, and an output that emits after its component
    // is destroyed throws. On success isSending stays set.
    if (answer === true) return this.lifetime.destroyed ? undefined : this.closed.emit();
    this.isSending.set(false);
    // Without an answer there is no reason to quote, so the general text is shown instead of one
    // about this address.
    if (answer.isUnanswered) return this.error.set(NO_ANSWER);
    const failure = this.translations.instant('globalError.AddTolvarinConnectUrl.message', { url }) as string;
    this.error.set(`${failure} ${answer.message ?? ''}`);
  }
}
