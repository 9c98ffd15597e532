import { inject, Injector } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { AuthService } from '@api/auth/auth.service';
import {
  DialogMessageKind,
  ErrorMessageReaction,
  GlobalDialogMessageService,
} from '@core/dialogs/global-dialog-message.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';

/**
 * Leads people who are signed in past the login page. Whatever goes wrong shows it. Who comes with a new account or
 * password, as `info` of the navigation says, may be at a colleague's computer, and would write in their name.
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
    if (userInfo && typeof account === 'string' && account.toLowerCase() !== userInfo.email.toLowerCase()) {
      const { Ok, Continue } = ErrorMessageReaction;
      const say = (key: string) =>
        translate.instant(`login.otherAccount.${key}`, { name: userInfo.name, account }) as string;
      const actions = new Map([
        [Ok, say('logOut')],
        [Continue, say('continue')],
      ]);
      const question$ = dialogs.showMessage(DialogMessageKind.info, say('title'), say('message'), actions);
      if ((await firstValueFrom(question$)) === Ok) return router.parseUrl('/client-settings/sign-out');
    }
    return router.parseUrl(session.encryptionEnabled && !privateKey ? '/start/set-private-key' : '/chats');
  } catch (error) {
    console.warn('[LOGIN] The stored session cannot be used', error);
    return true;
  }
};
