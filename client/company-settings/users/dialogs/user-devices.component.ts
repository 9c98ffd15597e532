/*
 * Lists a member's signed-in devices and lets an administrator with the right permission remove
 * one or all of them. The list is loaded through a helper that also tracks loading and failure,
 * and the template picks spinner, retry, table or empty text from it. Both removals pass through
 * one method that allows a single request at a time and turns the answer into a boolean. After
 * success the list is edited locally instead of being fetched again. It is reloaded when no answer
 * came, because its state is then uncertain.
 */
import { ChangeDetectionStrategy, Component, inject, input, output, signal } from '@angular/core';
import { UsersService } from '@api/users/users.service';
import type { Device } from '@core/models/people/device';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { loadedList } from '@kit/lists/loaded-list';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { AlertComponent } from '@kit/panels/alert.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import dayjs from 'dayjs';
import { firstValueFrom, type Observable } from 'rxjs';
import { CompanySettingsService } from '../../company-settings.service';

/** The devices on which a member is signed in. */
@Component({
  selector: 'app-user-devices',
  imports: [AlertComponent, DIALOG_PARTS, IconButtonComponent, LoadFailedComponent, SpinnerComponent],
  template: `
    @let mayRemove = admin.permissions().adminDeleteUserDevices;
    <app-modal [width]="900" (close)="closed.emit()">
      <app-modal-head>{{ 'dashboard.companySettings.user.devicesModal.title' | translate }}</app-modal-head>
      <app-modal-content>
        <div class="stack">
          <p>
            {{
              'dashboard.companySettings.user.devicesModal.description' | translate: { userName: user().name }
            }}
          </p>
          @if (devices.isLoading()) {
            <app-spinner />
          } @else if (devices.hasFailed()) {
            <app-load-failed (retry)="devices.reload()" />
          } @else if (devices.items().length) {
            <table>
              <tr>
                <th>{{ 'dashboard.companySettings.user.devicesModal.tableHead.name' | translate }}</th>
                <th>{{ 'dashboard.companySettings.user.devicesModal.tableHead.connected' | translate }}</th>
                <th>{{ 'dashboard.companySettings.user.devicesModal.tableHead.ipAddress' | translate }}</th>
                <th>{{ 'dashboard.companySettings.user.devicesModal.tableHead.lastRequest' | translate }}</th>
                @if (mayRemove) {
                  <td class="action"></td>
                }
              </tr>
              @for (device of devices.items(); track device.id) {
                <tr>
                  <td class="name">
                    <bdi>{{ device.appName }}</bdi>
                  </td>
                  <td>
                    {{
                      (device.connected
                        ? 'dashboard.companySettings.user.devicesModal.online'
                        : 'dashboard.companySettings.user.devicesModal.offline'
                      ) | translate
                    }}
                  </td>
                  <td class="cut">
                    <bdi>{{ device.ipAddress }}</bdi>
                  </td>
                  <td>
                    <bdi>{{ lastRequest(device) }}</bdi>
                  </td>
                  @if (mayRemove) {
                    <td class="action">
                      <app-icon-button
                        icon="close"
                        [hoverText]="'label.remove' | translate"
                        (clicked)="removeDevice(device)"
                      />
                    </td>
                  }
                </tr>
              }
            </table>
          } @else {
            <p role="status">{{ 'dashboard.companySettings.user.devicesModal.noDevices' | translate }}</p>
          }
          @if (error()) {
            <app-alert type="danger">{{ error() | translate }}</app-alert>
          }
        </div>
      </app-modal-content>
      <app-modal-footer>
        <app-button
          class="danger"
          text="dashboard.companySettings.user.devicesModal.removeAll"
          buttonType="containedButton"
          [disabled]="!mayRemove || !devices.items().length"
          [loading]="isRunning()"
          (clicked)="removeAllDevices()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  styles: `
    table {
      width: 100%;
      border-collapse: collapse;
      table-layout: fixed;
    }

    th,
    td {
      height: var(--target);
      padding: 0 var(--space-2);
      text-align: start;
    }

    th {
      color: var(--text-faint);
      font: var(--type-meta);
      font-weight: 600;
    }

    tr:nth-child(even) {
      background: var(--sunken);
    }

    /* Often only its end tells one device from another. */
    .name {
      overflow-wrap: anywhere;
    }

    .action {
      width: var(--target);
      padding: 0;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserDevicesComponent {
  readonly user = input.required<User>();
  /**
   * Carries no value: the opener does not need to know whether devices were removed, since the
   * member list is not refreshed afterwards.
   */
  readonly closed = output<void>();
  /**
   * Not private, because the template reads the permission from it that shows the remove column
   * and enables the button for all devices.
   */
  protected readonly admin = inject(CompanySettingsService);
  private readonly users = inject(UsersService);
  private readonly companyId = this.admin.companyId();

  /**
   * The user is read inside the callback, because a required input has no value yet while the
   * fields are being initialised.
   */
  protected readonly devices = loadedList(() => this.users.getUserDevices(this.companyId, this.user().id));
  /**
   * Shared by both kinds of removal, so the button for all devices also shows its loading state
   * while a single device is being removed.
   */
  protected readonly isRunning = signal(false);
  protected readonly error = signal('');

  protected lastRequest(device: Device): string {
    // The timestamp counts seconds, not the milliseconds of a JavaScript Date, hence dayjs.unix.
    // The result is in the browser's time zone and the pattern is the same for all languages:
    // 1700000000 gives 14.11.2023 22:13 in UTC.
    return dayjs.unix(device.lastRequest).format('DD.MM.YYYY HH:mm');
  }

  protected async removeDevice(device: Device): Promise<void> {
    // Wrapped in a function so that succeeds can turn the call down before the request is even
    // created. The server is given deviceId, whereas the local list below is matched by id, the
    // key that the table rows are tracked by.
    const request = () => this.users.removeUserDevice(this.companyId, this.user().id, device.deviceId);
    if (await this.succeeds(request))
      this.devices.items.update((all) => all.filter(({ id }) => id !== device.id));
  }

  protected async removeAllDevices(): Promise<void> {
    // One request covers all devices. Emptying the list afterwards brings up the text for no
    // devices and disables the button.
    if (await this.succeeds(() => this.users.removeAllDevices(this.companyId, this.user().id)))
      this.devices.items.set([]);
  }

  /**
   * Runs a removal and says whether the caller may now change the list. False means that it was
   * skipped, refused or left unanswered; in the last two cases the error text has been set here.
   */
  private async succeeds(request: () => Observable<unknown>): Promise<boolean> {
    // The remove icons in the rows are not disabled during a request, so this is what ignores a
    // second click. Such a click leaves the list and the current error untouched.
    if (this.isRunning()) return false;
    this.isRunning.set(true);
    this.error.set('');
    // Failures are expected as an ApiError value in the stream, not as an exception, which is why
    // the result is inspected and no catch is used.
    const answer = await firstValueFrom(request());
    this.isRunning.set(false);
    if (!(answer instanceof ApiError)) return true;
    this.error.set(answer.textOr('dashboard.companySettings.user.devicesModal.failed'));
    // The server may have removed the device although its answer got lost, so the list is read
    // again. After a plain refusal the shown list is kept.
    if (answer.isUnanswered) this.devices.reload();
    return false;
  }
}
