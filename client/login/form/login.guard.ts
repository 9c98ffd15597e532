import { inject, Injector } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { AuthService } from '@api/auth/auth.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { firstValueFrom } from 'rxjs';

/** Leads people who are signed in past the login page. Whatever goes wrong shows it. */
export const loginGuard: CanActivateFn = async () => {
  const session = inject(TolvarinService);
  const router = inject(Router);
  const auth = inject(AuthService);
  const injector = inject(Injector);
  if (!session.clientSecret) return true;
  try {
    const [isSignedIn, privateKey] = await Promise.all([
      firstValueFrom(auth.authCheck()),
      import('@crypto/encryption.service').then((m) => injector.get(m.EncryptionService).getPrivateEncKey()),
    ]);
    if (isSignedIn !== true) return true;
    return router.parseUrl(session.encryptionEnabled && !privateKey ? '/start/set-private-key' : '/chats');
  } catch (error) {
    console.warn('[LOGIN] The stored session cannot be used', error);
    return true;
  }
};
