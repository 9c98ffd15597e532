import { inject, Injector } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { AuthService } from '@api/auth/auth.service';
import { isSameAddress } from '@base/text/email-address';
import {
  DialogMessageKind,
  ErrorMessageReaction,
  GlobalDialogMessageService,
} from '@core/dialogs/global-dialog-message.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';

/**
 * Leads people who are signed in past the login page. Whatever goes wrong shows it. Who comes from an invitation or a
 * new password may be at a colleague's computer, and would write in their name. `info` of the navigation is their
 * address, or empty while they have not named it.
 */
export const loginGuard: CanActivateFn = async () => {
  const session = inject(TolvarinService);
  const router = inject(Router);
  const auth = inject(AuthService);
  const injector = inject(Injector);
  const dialogs = inject(GlobalDialogMessageService);
  const translate = inject(TranslateService);
  const account = router.currentNavigation()?.extras.info;
  if (!session.clientSecret) return true;
  try {
    const [isSignedIn, privateKey] = await Promise.all([
      firstValueFrom(auth.authCheck()),
      import('@crypto/encryption.service').then((m) => injector.get(m.EncryptionService).getPrivateEncKey()),
    ]);
    if (isSignedIn !== true) return true;
    const { userInfo } = session;
    if (userInfo && typeof account === 'string' && !isSameAddress(account, userInfo.email)) {
      const { Ok, Continue } = ErrorMessageReaction;
      const say = (key: string, parameters = {}): string =>
        translate.instant(`login.otherAccount.${key}`, { name: userInfo.name, ...parameters });
      const message = say('message', { account: account || say('somebodyElse') });
      const actions = new Map([
        [Ok, say('logOut')],
        [Continue, say('continue')],
      ]);
      const question$ = dialogs.showMessage(DialogMessageKind.info, say('title'), message, actions);
      if ((await firstValueFrom(question$)) === Ok) return router.parseUrl('/client-settings/sign-out');
    }
    return router.parseUrl(session.encryptionEnabled && !privateKey ? '/start/set-private-key' : '/chats');
  } catch (error) {
    console.warn('[LOGIN] The stored session cannot be used', error);
    return true;
  }
};
