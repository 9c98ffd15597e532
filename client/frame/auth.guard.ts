import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { AuthService } from '@api/auth.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { map } from 'rxjs';

/** Opens the dashboard for a session that the server accepts. */
export const authGuard: CanActivateFn = () => {
  const router = inject(Router);
  // Nobody is signed in: there is nothing to end, and a server address that was just entered must stay.
  if (!inject(TolvarinService).clientSecret) return router.parseUrl('/start/login');
  return inject(AuthService)
    .authCheck(true)
    .pipe(map((answer) => answer === true || router.parseUrl('/logout')));
};
