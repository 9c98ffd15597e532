/*
 * Decides how a device without a usable private key can get one, and switches between the steps
 * for it through one view signal. The look-up starts in the constructor and ends in the chats, in
 * a failure, in the overview if the server holds a key, or in the making of new keys if it holds
 * none. The public key found on the way is kept for the later steps. Moving to another device's
 * key first needs a fresh check that such a device is connected.
 */
import { NgTemplateOutlet } from '@angular/common';
import { ChangeDetectionStrategy, Component, inject, signal } from '@angular/core';
import { Router } from '@angular/router';
import { AccountService } from '@api/account/account.service';
import {
  DialogMessageKind,
  GlobalDialogMessageService,
  GlobalErrorKey,
} from '@core/dialogs/global-dialog-message.service';
import type { Device } from '@core/models/people/device';
import { ApiError } from '@core/request/api-error';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { UserInfoAction, UserInfoActionType } from '@core/store/user-info';
import { EncryptionService } from '@crypto/encryption.service';
import { SecurityService } from '@crypto/security.service';
import { ButtonComponent } from '@kit/button/button.component';
import { IconComponent } from '@kit/icon/icon.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { Store } from '@ngrx/store';
import dayjs from 'dayjs';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { StepComponent } from '../start/step.component';
import { SetPrivateKeyCreateNewComponent } from './set-private-key-create-new.component';
import { SetPrivateKeyImportComponent } from './set-private-key-import.component';
import { SetPrivateKeyOtherDeviceComponent } from './set-private-key-other-device.component';
import { SetPrivateKeyPasswordComponent } from './set-private-key-password.component';

/**
 * 'loading' and 'failed' belong to the look-up. 'overview' needs a key on the server, while
 * 'reset' is also the first view for an account that has none.
 */
type View = 'loading' | 'failed' | 'overview' | 'otherDevice' | 'password' | 'import' | 'reset';

/** Brings the private key to a device that has none: from another device, from what the server keeps, from a file, or newly made. */
@Component({
  selector: 'app-set-private-key',
  imports: [
    ButtonComponent,
    IconComponent,
    NgTemplateOutlet,
    TranslatePipe,
    SetPrivateKeyCreateNewComponent,
    SetPrivateKeyImportComponent,
    SetPrivateKeyOtherDeviceComponent,
    SetPrivateKeyPasswordComponent,
    SpinnerComponent,
    StepComponent,
  ],
  templateUrl: './set-private-key.component.html',
  styleUrls: ['./key-step.css', './set-private-key.component.css'],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SetPrivateKeyComponent {
  private readonly session = inject(TolvarinService);
  private readonly store = inject(Store);
  private readonly account = inject(AccountService);
  private readonly security = inject(SecurityService);
  private readonly encryption = inject(EncryptionService);
  private readonly push = inject(SocketConnectionService);
  private readonly router = inject(Router);
  private readonly messages = inject(GlobalDialogMessageService);

  protected readonly activeView = signal<View>('loading');
  protected readonly isCheckingDevices = signal(false);
  /** Of the keys that the server held when this page looked. */
  protected readonly publicKey = signal<string | null>(null);
  /**
   * Formatted creation date of the server's key, empty if there is no key or its date cannot be
   * parsed.
   */
  protected readonly keyCreated = signal('');

  constructor() {
    void this.lookUp();
  }

  /** New keys make the old ones worthless, so they are offered only after the server said that there are none. */
  protected async lookUp(): Promise<void> {
    this.activeView.set('loading');
    // Without the user's data the look-up stops here, before anything is asked about keys.
    if (!(await this.loadUser())) return this.activeView.set('failed');
    this.push.checkAuthentification();
    // An earlier set-up that was interrupted ends here by itself. Keys that are there but cannot be read count as a failure.
    const isReady = await this.encryption.init().catch(() => null);
    // isReady has three cases: truthy if the device's keys work, false if it has none ready, and
    // null if init() threw. Only the first makes it worth asking whether the keys were replaced in
    // the meantime.
    const isReplaced = isReady && (await this.encryption.isReplaced());
    if (isReady && !isReplaced) return void this.router.navigateByUrl('/chats', { replaceUrl: true });
    if (isReplaced) this.encryption.reset(); // the chats then start with the new ones

    const key = await firstValueFrom(this.security.getPrivateKey('encryption', 'pem'));
    // Both failures have to be caught before the view is chosen. Otherwise an unreadable key or an
    // unanswered request would look like an account without keys, and 'reset' would be offered.
    if (isReady === null || key instanceof ApiError) return this.activeView.set('failed');
    this.publicKey.set(key?.publicKey ?? null);
    // dayjs(undefined) is the present moment and counts as valid, so the key itself is tested as
    // well. Without that, an account with no key would get today's date.
    const created = dayjs(key?.created);
    this.keyCreated.set(key && created.isValid() ? created.format('dddd, DD. MMMM YYYY') : '');
    this.activeView.set(key ? 'overview' : 'reset');
  }

  /** The devices are listed on the click, so the answer is as fresh as it can be. */
  protected async useOtherDevice(): Promise<void> {
    if (this.isCheckingDevices()) return;
    this.isCheckingDevices.set(true);
    const devices = await firstValueFrom(this.account.getDevices());
    this.isCheckingDevices.set(false);
    // The user may have opened another step while the list was loading, and a late answer must not
    // pull them out of it.
    if (this.activeView() !== 'overview') return;
    if (devices instanceof ApiError) return this.messages.showToastError(GlobalErrorKey.GeneralRequestError);
    // One suitable device is enough. If there is none, the overview stays and a notice explains
    // why.
    if (devices.some((device) => this.isDeviceAvailable(device))) return this.activeView.set('otherDevice');
    const texts = 'login.setPrivateKey.noKeyTransferAvaiableModal';
    void this.messages.showNotice(
      DialogMessageKind.info,
      `${texts}.title`,
      `${texts}.description`,
      undefined,
      `${texts}.ok`,
    );
  }

  protected logout(): void {
    void this.router.navigateByUrl('/logout');
  }

  /**
   * All three conditions must hold. A list with this device online and a phone that is offline
   * gives no available device.
   */
  private isDeviceAvailable({ deviceId, keyTransferSupport, connected }: Device): boolean {
    return deviceId !== this.session.deviceId && keyTransferSupport && connected;
  }

  /**
   * Returns at once if the session already knows the user. Otherwise the data is fetched and put
   * in the store, and false means that the request failed.
   */
  private async loadUser(): Promise<boolean> {
    if (this.session.userInfo?.id) return true;
    const user = await firstValueFrom(this.account.info());
    if (user instanceof ApiError) return false;
    this.store.dispatch(new UserInfoAction(UserInfoActionType.SET_USERINFO, user));
    return true;
  }
}
