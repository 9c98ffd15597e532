import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { AuthService } from '@api/auth/auth.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { map } from 'rxjs';

/** Only a server that denies the session closes the page. One that does not answer is the page's matter: it offers a retry. */
export const setPrivateKeyGuard: CanActivateFn = () => {
  const router = inject(Router);
  if (!inject(TolvarinService).clientSecret) return router.parseUrl('/start/login');
  return inject(AuthService)
    .authCheck()
    .pipe(map((answer) => answer !== false || router.parseUrl('/logout')));
};
