/*
 * Lists the company's directory servers and carries out the actions of their rows. The page hands
 * itself to the table manager, which calls back for rights, data and button clicks. Editing and
 * login tests open lazily loaded dialogs, deleting asks for confirmation, and switching a server
 * on or off is sent at once. Actions that can change a server end by reloading the table, so the
 * rows show what the server holds and not a local guess.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  effect,
  inject,
  signal,
} from '@angular/core';
import { CompanyService } from '@api/company/company.service';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { LdapServer } from '@core/models/company/ldap-server';
import { ChipComponent } from '@kit/chips/chip.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { TableCellDirective } from '@kit/table/table-cell.directive';
import { injectDialogs } from '@kit/modal/dialogs';
import { AddButtonComponent } from '@kit/settings/add-button.component';
import { TablePageComponent } from '@kit/settings/table-page.component';
import { TableComponent } from '@kit/table/table.component';
import { firstValueFrom, tap } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { reasonOf } from '../refusal.component';
import {
  type LdapPage,
  LdapSettingsTableButtons as Button,
  LdapSettingsTableDataManager,
  type StoredLdap,
} from './ldap-settings-table-data-manager';

const T = 'dashboard.companySettings.ldap';
/**
 * The statuses that have explanations of their own; explain uses a general one for the rest.
 */
const FAULTS = ['error', 'connection_failed', 'invalid_credentials', 'missing_user_filter'] as const;

/** The organisation's connections to directory servers. */
@Component({
  selector: 'app-ldap-settings',
  imports: [
    AddButtonComponent,
    ChipComponent,
    DIALOG_PARTS,
    SearchInputComponent,
    TableCellDirective,
    TableComponent,
    TablePageComponent,
  ],
  templateUrl: './ldap-settings.component.html',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class LdapSettingsComponent implements LdapPage {
  private readonly admin = inject(CompanySettingsService);
  private readonly companyApi = inject(CompanyService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly dialogs = injectDialogs();

  readonly mayEdit = computed(() => this.admin.permissions().adminEditLdapSettings);
  /**
   * Passes the page on while later fields such as companyId are still unset. This works because
   * the manager's constructor only stores the page and does not call it.
   */
  protected readonly tableManager = new LdapSettingsTableDataManager(this);
  protected readonly explanation = signal<{ head: string; text: string } | null>(null);
  /**
   * Read once, so requests from this page keep to the company it was opened for.
   */
  private readonly companyId = this.admin.companyId();
  /**
   * Lives here and not in the test dialog, so the address outlasts the dialog and is filled in at
   * the next test.
   */
  private readonly testLoginEmail = signal<string | null>(null);

  constructor() {
    effect(() => {
      // Read only to make the effect depend on it. Rows get their buttons when they are built, so
      // a change of rights has to load the table again.
      this.mayEdit();
      this.tableManager.initialize();
    });
    inject(DestroyRef).onDestroy(() => this.tableManager.destroy());
  }

  fetch() {
    return this.companyApi.getLDAPs(this.companyId);
  }

  /**
   * Activate and Deactivate share the last branch, where the server's own active flag decides the
   * direction. The void operators mark promises that are deliberately not awaited.
   */
  run(button: Button, server: StoredLdap): void {
    if (button === Button.Edit) void this.openLdapForm(server);
    else if (button === Button.Delete) void this.deleteLdapServer(server);
    else if (button === Button.TestLogin) this.testLogin(server);
    else void this.switchLdapServer(server);
  }

  protected async openLdapForm(selectedLdap = new LdapServer()): Promise<void> {
    await this.dialogs.open(
      () => import('./ldap-settings-form.component').then((m) => m.LdapSettingsFormComponent),
      { selectedLdap, companyId: this.companyId },
    );
    // Runs without looking at how the dialog ended, so a cancelled edit reloads the list as well.
    this.tableManager.reload();
  }

  /**
   * A status of connection_failed picks the texts ending in that word. A status outside FAULTS
   * picks unknown_error, so the keys are built from known words only.
   */
  protected explain({ status }: StoredLdap): void {
    const fault = FAULTS.find((known) => known === status) ?? 'unknown_error';
    this.explanation.set({ head: `${T}.status.header.${fault}`, text: `${T}.status.${fault}` });
  }

  private async switchLdapServer({ id, active }: StoredLdap): Promise<void> {
    const answer = await firstValueFrom(
      active
        ? this.companyApi.deactivateLdapServer(this.companyId, id)
        : this.companyApi.activateLdapServer(this.companyId, id),
    );
    // A refusal is a value and not an exception, so the reload below still runs and brings the row
    // back in line with the stored state.
    if (answer !== true)
      this.messages.showToastWithHtml(DialogMessageKind.error, ...reasonOf(answer)).subscribe();
    this.tableManager.reload();
  }

  private async deleteLdapServer({ id, server }: StoredLdap): Promise<void> {
    await this.dialogs.confirm({
      title: `${T}.newModal.delete.title`,
      message: `${T}.newModal.delete.content`,
      parameters: { server },
      confirm: `${T}.newModal.delete`,
      danger: true,
      // The request is handed to the dialog, not sent here. The reload hangs on its answer, so
      // cancelling reloads nothing, and tap passes the answer on unchanged for the dialog to
      // handle.
      action: () =>
        this.companyApi.deleteLdap(this.companyId, id).pipe(tap(() => this.tableManager.reload())),
    });
  }

  private testLogin({ id }: StoredLdap): void {
    void this.dialogs.open(
      () => import('./ldap-test-login.component').then((m) => m.LdapTestLoginComponent),
      {
        companyId: this.companyId,
        serverId: id,
        email: this.testLoginEmail,
      },
    );
  }
}
