import { inject, Injector } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { AuthService } from '@api/auth.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { loadMessaging } from '@messaging/provide-messaging';
import { firstValueFrom, from, switchMap } from 'rxjs';
import { ServerTroubleService } from './no-connection/server-trouble.service';

/** Opens the dashboard for a session that the server accepts, once its first chats are there. */
export const authGuard: CanActivateFn = () => {
  const injector = inject(Injector);
  const router = inject(Router);
  // Nobody is signed in: there is nothing to end, and a server address that was just entered must stay.
  if (!inject(TolvarinService).clientSecret) return router.parseUrl('/start/login');

  const loadFirstData = prepareDataLoad(injector);
  const check = inject(AuthService).authCheck(true);
  // Only an answer that rejects the session ends it; without one the page waits and tells the user.
  return inject(ServerTroubleService)
    .untilAnswered(check)
    .pipe(switchMap((isValid) => (isValid ? from(loadFirstData()) : [router.parseUrl('/logout')])));
};

/** Fetches the code beside the session check; the returned function runs it. */
function prepareDataLoad(injector: Injector): () => Promise<true> {
  const code = Promise.all([import('@messaging/data-manager.service'), loadMessaging()]);
  code.catch(() => undefined); // told where it is awaited
  return async () => {
    const [{ DataManagerService }] = await code;
    const data = injector.get(DataManagerService);
    void data.initialize();
    return data.initialized || firstValueFrom(data.initialized$);
  };
}
