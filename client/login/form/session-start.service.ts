import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { startAnew } from '@base/leave-page';
import type { User } from '@core/models/people/user';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { EncryptedLocalStorage } from '@core/storage/encrypted-local-storage';
import { StorageKey } from '@core/storage/storage-keys';
import { UserInfoAction, UserInfoActionType } from '@core/store/user-info';
import { EncryptionService } from '@crypto/encryption.service';
import { Store } from '@ngrx/store';

/** Where every way to log in ends: the server has granted a session. */
@Injectable({ providedIn: 'root' })
export class SessionStartService {
  private readonly session = inject(TolvarinService);
  private readonly store = inject(Store);
  private readonly encryption = inject(EncryptionService);
  private readonly push = inject(SocketConnectionService);
  private readonly router = inject(Router);

  /**
   * Leads to the chats, or to the keys when this device has none that open them, with no step back to the login.
   * `takeKeys` stores those that came with the login.
   */
  async enter(user: User, clientKey: string, takeKeys?: () => Promise<void>): Promise<void> {
    const isTakenOver = await this.isLeftByAnother(user);
    if (isTakenOver) await this.session.forgetUser();
    this.session.clientSecret = clientKey;
    this.store.dispatch(new UserInfoAction(UserInfoActionType.SET_USERINFO, user));
    await takeKeys?.();
    // The screens may still hold what the other one had loaded. The login page leads on from here.
    if (isTakenOver) return this.restart();

    if (!this.session.encryptionEnabled) {
      await this.router.navigateByUrl('/chats', { replaceUrl: true });
    } else if (await this.hasPrivateKey()) {
      this.push.checkAuthentification();
      await this.router.navigateByUrl('/chats', { replaceUrl: true });
    } else {
      await this.router.navigateByUrl('/start/set-private-key', { replaceUrl: true });
    }
  }

  /** Loads the page anew, with everything that was just stored. */
  async restart(): Promise<void> {
    await EncryptedLocalStorage.allStored();
    startAnew();
  }

  /** A session can end without a logout, or run in another window. Ids count on one server only, so addresses do, too. */
  private async isLeftByAnother({ id, email }: User): Promise<boolean> {
    const isOther = (former?: User | null) =>
      !!former?.id && (former.id !== id || (!!former.email && !!email && former.email !== email));
    return (
      isOther(this.session.userInfo) || isOther(await EncryptedLocalStorage.readStored(StorageKey.UserInfo))
    );
  }

  private async hasPrivateKey(): Promise<boolean> {
    const key = await this.encryption.getPrivateEncKey().catch(() => null);
    return key !== null;
  }
}
