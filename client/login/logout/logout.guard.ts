import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { TolvarinService } from '@core/session/tolvarin.service';

/**
 * The client leads to "/logout" itself once a session is to end. Any other page can hold a link to it, which must not
 * cost anybody their drafts and keys: whoever comes by address is asked first.
 */
export const logoutGuard: CanActivateFn = () => {
  const router = inject(Router);
  const navigation = router.currentNavigation();
  const isOwn = navigation?.trigger === 'imperative' && navigation.id > 1;
  return isOwn || !inject(TolvarinService).clientSecret || router.parseUrl('/client-settings/sign-out');
};
