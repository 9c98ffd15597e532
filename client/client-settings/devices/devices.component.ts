/*
 * Lists the devices where the account is signed in, the most recently active first, and lets the
 * user remove them. The loaded list feeds the computed cards, which pair each device with its rows
 * of labelled text. Removing asks for confirmation and then reloads the list, but the device in
 * use is sent to the sign-out page instead. Times arrive as Unix seconds, and 0 stands for no
 * time.
 */
import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { Router } from '@angular/router';
import { AccountService } from '@api/account/account.service';
import { Device } from '@core/models/people/device';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompany } from '@core/store/companies';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { loadedList } from '@kit/lists/loaded-list';
import { injectDialogs } from '@kit/modal/dialogs';
import { CardComponent } from '@kit/panels/card.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { leaveUnless } from '../leave-unless';
import dayjs from 'dayjs';

/** Where the user is signed in. */
@Component({
  selector: 'app-devices',
  imports: [
    CardComponent,
    IconButtonComponent,
    LoadFailedComponent,
    SettingsPageComponent,
    SpinnerComponent,
    TranslatePipe,
  ],
  templateUrl: './devices.component.html',
  styleUrl: '../record-card.css',
  styles: `
    .state::before {
      content: '';
      display: inline-block;
      width: 8px;
      height: 8px;
      margin-inline-end: 6px;
      border-radius: var(--radius-full);
      box-shadow: inset 0 0 0 2px var(--icon-faint);
    }

    p.online {
      color: var(--success-text);
    }

    .online::before {
      background: var(--success-fill);
      box-shadow: none;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class DevicesComponent {
  private readonly account = inject(AccountService);
  private readonly dialogs = injectDialogs();
  private readonly router = inject(Router);
  protected readonly session = inject(TolvarinService);

  protected readonly devices = loadedList(() => this.account.getDevices());
  /**
   * Sorts a copy by the last request, descending, so devices with a lastRequest of 0 come last.
   * The rows are built here so that they are computed again only when the list changes.
   */
  protected readonly cards = computed(() =>
    this.devices
      .items()
      .toSorted((a, b) => b.lastRequest - a.lastRequest)
      .map((device) => ({ device, rows: rowsOf(device) })),
  );

  constructor() {
    const company = inject(Store).selectSignal(selectActiveCompany);
    // There are three answers: undefined while no company is active, then true or false by its
    // device_login_management setting. Turning undefined into false would treat a company that is
    // not there yet like one that has the setting off.
    leaveUnless(() => (company() ? !!company()?.settings?.device_login_management : undefined));
  }

  protected async openConfirmationModal(device: Device): Promise<void> {
    // That page asks first, and names the drafts and messages that a log-out deletes.
    if (device.deviceId === this.session.deviceId)
      return void this.router.navigateByUrl('/client-settings/sign-out');
    // The time shown is that of the last request, or of the last login when there was no request.
    // The dialog runs the removal itself through action and shows the failure text if it is
    // refused.
    await this.dialogs.confirm({
      title: 'dashboard.settings.devices.device.delete',
      message: 'dashboard.settings.devices.device.delete.confirmation',
      parameters: { name: device.appName, time: timeOf(device.lastRequest || device.lastLogin) },
      confirm: 'globalError.action.Delete',
      cancel: 'globalError.action.Close',
      danger: true,
      action: () => this.account.removeDevice(device.deviceId),
      failure: 'dashboard.settings.devices.device.delete.noPermission',
    });
    // Runs whenever confirm() resolves, since its result is not read. The list then shows what the
    // server holds.
    this.devices.reload();
  }
}

/**
 * Without the check, 0 would be printed as a date in 1970. The empty text also lets rowsOf drop
 * the row.
 */
const timeOf = (seconds: number) => (seconds ? dayjs.unix(seconds).format('DD.MM.YYYY HH:mm') : '');

/**
 * isKey marks a value that is a translation key and not finished text. The encryption row is the
 * one that carries it.
 */
function rowsOf(device: Device): { label: string; value: string; isKey?: boolean }[] {
  const prefix = 'dashboard.settings.devices.device';
  const encryption = device.encryption ? `${prefix}.active` : `${prefix}.notActive`;
  // The filter at the end drops rows without a value, such as a lease of 0. The encryption row has
  // a text in both cases, so the result is not empty.
  return [
    { label: `${prefix}.auth`, value: timeOf(device.lastLogin) },
    { label: `${prefix}.validTill`, value: timeOf(device.lease) },
    { label: `${prefix}.lastRequest`, value: timeOf(device.lastRequest) },
    { label: `${prefix}.lastIpAddress`, value: device.ipAddress },
    { label: `${prefix}.encryption`, value: encryption, isKey: true },
    { label: `${prefix}.deviceId`, value: device.deviceId },
    { label: `${prefix}.mxDeviceId`, value: device.mxDeviceId },
  ].filter(({ value }) => value);
}
