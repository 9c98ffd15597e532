import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import type { User } from '@core/models/user';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { TolvarinService } from '@core/session/tolvarin.service';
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

  /** Leads to the chats, or to the keys when this device has none that open them. */
  async enter(user: User, clientKey: string): Promise<void> {
    // A session can end without a logout, and its user's keys are still here.
    if (this.session.userInfo?.id !== user.id) await this.forgetKeys();
    this.session.clientSecret = clientKey;
    this.store.dispatch(new UserInfoAction(UserInfoActionType.SET_USERINFO, user));
    if (!this.session.encryptionEnabled) {
      await this.forgetKeys();
      await this.router.navigateByUrl('/chats');
    } else if (await this.hasPrivateKey()) {
      this.push.checkAuthentification();
      await this.router.navigateByUrl('/chats');
    } else {
      await this.router.navigateByUrl('/start/set-private-key');
    }
  }

  private async hasPrivateKey(): Promise<boolean> {
    const key = await this.encryption.getPrivateEncKey().catch(() => null);
    return key !== null;
  }

  private async forgetKeys(): Promise<void> {
    const { encryption } = this;
    await Promise.all([
      encryption.setPrivateEncKey(null),
      encryption.setPublicEncKey(null),
      encryption.setPrivateSigningKey(null),
      encryption.setPublicSigningKey(null),
      encryption.setMasterEncKey(null),
    ]);
  }
}
