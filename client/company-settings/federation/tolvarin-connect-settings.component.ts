/*
 * Shows the partner servers of the organisation in a table and lets the user add and delete them.
 * The component is itself the page that the table manager asks: the manager calls fetch for the
 * list and delete for a row's button. After a change nothing is patched into the rows; the table
 * is reloaded from the server instead. The manager lives as long as the component, which starts
 * and ends it.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, inject } from '@angular/core';
import { ManageService } from '@api/manage/manage.service';
import type { FederationServer } from '@core/models/server/server-administration';
import { ChipComponent } from '@kit/chips/chip.component';
import { TableCellDirective } from '@kit/table/table-cell.directive';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import { injectDialogs } from '@kit/modal/dialogs';
import { AddButtonComponent } from '@kit/settings/add-button.component';
import { TablePageComponent } from '@kit/settings/table-page.component';
import { TableComponent } from '@kit/table/table.component';
import { TranslatePipe } from '@ngx-translate/core';
import { tap } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import {
  type FederationPage,
  FederationServerTableDataManager,
} from './federation-server-table-data-manager';

/**
 * Only for the texts of the delete confirmation; the template writes its keys in full.
 */
const T = 'dashboard.companySettings.tolvarinConnect.confirmation';

/** The partner servers with which the organisation is federated. */
@Component({
  selector: 'app-tolvarin-connect-settings',
  imports: [
    AddButtonComponent,
    ChipComponent,
    FormatDatePipe,
    TableCellDirective,
    TableComponent,
    TablePageComponent,
    TranslatePipe,
  ],
  template: `
    <app-table-page
      title="dashboard.companySettings.tolvarinConnect.title"
      heading="dashboard.companySettings.tolvarinConnect.connectedServers"
      icon="tolvarinConnect"
    >
      <app-add-button actions text="dashboard.companySettings.tolvarinConnect.addServer" (clicked)="add()" />
      <app-table
        [model]="tableManager.model"
        [label]="'dashboard.companySettings.tolvarinConnect.connectedServers' | translate"
      >
        <ng-template appTableCell="addedOn" let-row>
          @if (row.addedOn; as date) {
            {{ 'dashboard.companySettings.tolvarinConnect.addedOn' | translate }}
            {{ date | formatDate: 'DD.MM.YYYY' }}
            {{ 'dashboard.companySettings.tolvarinConnect.addedAt' | translate }}
            {{ date | formatDate: 'HH:mm' }}
          }
        </ng-template>
        <ng-template appTableCell="status" let-row>
          @if (row.status === 'connected') {
            <app-chip chipType="status" status="success">{{
              'dashboard.companySettings.tolvarinConnect.StatusConnected' | translate
            }}</app-chip>
          } @else {
            <app-chip chipType="status" status="warning">{{
              'dashboard.companySettings.tolvarinConnect.StatusWaiting' | translate
            }}</app-chip>
          }
        </ng-template>
        <p empty>{{ 'dashboard.companySettings.tolvarinConnect.empty' | translate }}</p>
      </app-table>
    </app-table-page>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class TolvarinConnectSettingsComponent implements FederationPage {
  private readonly manage = inject(ManageService);
  private readonly dialogs = injectDialogs();
  /**
   * Taken once, as a plain number. All requests of this page go to that organisation, even if
   * another one is selected while a dialog is open.
   */
  private readonly companyId = inject(CompanySettingsService).companyId();

  /**
   * The manager keeps this reference and builds its model at once, but the model calls back into
   * the page only later, from a button.
   */
  protected readonly tableManager = new FederationServerTableDataManager(this);

  constructor() {
    // Comes after the field initialisers, so manage and companyId are set by the time the manager
    // asks for the list.
    this.tableManager.initialize();
    inject(DestroyRef).onDestroy(() => this.tableManager.destroy());
  }

  fetch() {
    return this.manage.listFederationServers(this.companyId);
  }

  /**
   * The button in the manager's model calls this with the server of its row. The confirmation
   * names the server by its address, which is also what the request removes it by, not its id.
   */
  async delete(server: FederationServer): Promise<void> {
    await this.dialogs.confirm({
      title: `${T}.head`,
      message: `${T}.body`,
      parameters: { url: server.serverUrl },
      confirm: `${T}.confirm`,
      cancel: `${T}.reject`,
      danger: true,
      failure: 'globalError.DeleteTolvarinConnectUrl.title',
      // A function, so that the request is not made before the dialog calls for it. tap reloads
      // the table when the answer arrives and passes that answer on unchanged to the dialog.
      action: () =>
        this.manage
          .removeFederationServer(this.companyId, server.serverUrl)
          .pipe(tap(() => this.tableManager.reload())),
    });
  }

  protected async add(): Promise<void> {
    await this.dialogs.open(
      () => import('./add-federation-server.component').then((m) => m.AddFederationServerComponent),
      { companyId: this.companyId },
    );
    // Runs however the dialog was closed: its closed output carries no value, so adding a server
    // and dismissing the dialog look the same from here.
    this.tableManager.reload();
  }
}
