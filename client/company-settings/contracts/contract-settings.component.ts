/*
 * Lists the contracts of the selected company and opens one of them in a dialog. The list comes
 * from status; open fetches the details of the chosen contract, shows them, and reloads the list
 * when the dialog reports a signature. openingId names the request whose answer still counts, and
 * signer carries the signer's details from one dialog to the next.
 */
import { ChangeDetectionStrategy, Component, inject, signal } from '@angular/core';
import { Contract } from '@api/company/contract';
import { ContractsService } from '@api/company/contracts.service';
import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import { injectQuery } from '@core/request/query';
import { TolvarinService } from '@core/session/tolvarin.service';
import { IconComponent } from '@kit/icon/icon.component';
import { loadedList } from '@kit/lists/loaded-list';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { injectDialogs } from '@kit/modal/dialogs';
import { CardComponent } from '@kit/panels/card.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { shortDatePattern } from '@kit/text/short-date';
import { TranslatePipe } from '@ngx-translate/core';
import dayjs from 'dayjs';
import { CompanySettingsService } from '../company-settings.service';
import { NOBODY, signerOf } from './contract-text';

/** The agreements between the organisation and the provider of the service. */
@Component({
  selector: 'app-contract-settings',
  imports: [
    CardComponent,
    IconComponent,
    LoadFailedComponent,
    RovingListDirective,
    SettingsPageComponent,
    SpinnerComponent,
    TranslatePipe,
  ],
  templateUrl: './contract-settings.component.html',
  styleUrl: './contract-settings.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ContractSettingsComponent {
  private readonly contractApi = inject(ContractsService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly dialogs = injectDialogs();
  private readonly query = injectQuery();
  /**
   * Read once and not followed: the frame around the pages makes a new outlet for each
   * organisation.
   */
  private readonly companyId = inject(CompanySettingsService).companyId();
  private readonly days = new Intl.RelativeTimeFormat(inject(TolvarinService).userLanguage, {
    numeric: 'auto',
  });

  protected readonly contracts = loadedList(() => this.contractApi.status(this.companyId));
  protected readonly openingId = signal<number | null>(null);
  private readonly signer = signal(NOBODY);

  protected timeOf(signed: Date): string {
    const time = dayjs(signed);
    // Both ends are set to midnight, so calendar days count, not spans of 24 hours: signed at
    // 23:50 and seen at 00:10, a contract is 1 day old.
    const daysAgo = dayjs().startOf('day').diff(time.startOf('day'), 'day');
    // From 7 days on a weekday name would be ambiguous, so older dates, and those in the future,
    // are written out.
    if (daysAgo < 0 || daysAgo > 6) return time.format(shortDatePattern(dayjs.locale()));
    // Because of the numeric option, 0 and 1 give words such as today and yesterday; 2 to 6 give
    // the weekday.
    return `${daysAgo > 1 ? time.format('dddd') : this.days.format(-daysAgo, 'day')}, ${time.format('HH:mm')}`;
  }

  protected async open({ id }: Contract): Promise<void> {
    this.openingId.set(id);
    const contract = await this.query(this.contractApi.details(id, this.companyId));
    // Another contract was chosen meanwhile: this answer is dropped, and openingId stays with the
    // newer request.
    if (this.openingId() !== id) return;
    this.openingId.set(null);
    if (!(contract instanceof Contract))
      return this.messages.showToastError(GlobalErrorKey.GeneralRequestError);
    // A signed contract shows its own signer; an unsigned one keeps what the signal already holds.
    this.signer.update((typed) => signerOf(contract) ?? typed);
    const isSigned = await this.dialogs.open(
      () => import('./contract-dialog.component').then((m) => m.ContractDialogComponent),
      {
        contract,
        companyId: this.companyId,
        signer: this.signer,
      },
    );
    if (isSigned) this.contracts.reload();
  }
}
