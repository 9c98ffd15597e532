import { Location } from '@angular/common';
import { inject, Injectable, Injector } from '@angular/core';
import { type CanActivateFn, type CanMatchFn, NavigationEnd, Router } from '@angular/router';
import { AuthService } from '@api/auth/auth.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { keepWantedPage, takeWantedPage } from '@core/session/wanted-page';
import { loadMessaging } from '@messaging/provide-messaging';
import { first, firstValueFrom } from 'rxjs';
import { ServerTroubleService } from './no-connection/server-trouble.service';

/** Checks the session and loads the first chats, each as early as it can. */
@Injectable({ providedIn: 'root' })
class DashboardStart {
  private readonly injector = inject(Injector);
  private readonly auth = inject(AuthService);
  private readonly trouble = inject(ServerTroubleService);
  private readonly router = inject(Router);

  private early?: Promise<boolean>;

  /** A link from a mail or another program may open the client before its reader has logged in. */
  rememberLink(): void {
    const wanted = this.router.currentNavigation()?.initialUrl;
    if (wanted?.root.hasChildren()) keepWantedPage(wanted.toString());
    else takeWantedPage();
  }

  /** Call it once the chats are open: the user stays there if the link leads to a closed area. */
  followLink(): void {
    const wanted = takeWantedPage();
    if (wanted && wanted !== this.router.currentNavigation()?.initialUrl.toString())
      this.router.events
        .pipe(first((event) => event instanceof NavigationEnd))
        .subscribe(() => void this.router.navigateByUrl(wanted));
  }

  /** Begins before the dashboard's code is there. */
  prepare(): void {
    this.early ??= this.checkAndLoad();
    this.early.catch(() => undefined); // told where it is awaited
    // The router would fetch these one after another, the last when all data are there.
    for (const screen of [import('./dashboard/dashboard-routes'), import('@chats/index')])
      screen.catch(() => undefined);
  }

  /** True once the dashboard can be shown, false when the server rejected the session. */
  run(): Promise<boolean> {
    const running = this.early ?? this.checkAndLoad();
    this.early = undefined;
    return running;
  }

  private async checkAndLoad(): Promise<boolean> {
    // Only an answer that rejects the session ends it; without one the page waits and tells the user.
    const isValid = firstValueFrom(this.trouble.untilAnswered(this.auth.authCheck(true)));
    const [{ DataManagerService }] = await Promise.all([
      import('@messaging/data-load/data-manager.service'),
      loadMessaging(),
    ]);
    const data = this.injector.get(DataManagerService);
    void data.initialize(isValid);
    if (!(await isValid)) return false;
    return data.initialized || firstValueFrom(data.initialized$);
  }
}

/** Keeps the dashboard's code from people who are not signed in, and begins its start while that code is fetched. */
export const sessionGuard: CanMatchFn = () => {
  const router = inject(Router);
  const start = inject(DashboardStart);
  const hasSession = !!inject(TolvarinService).clientSecret;
  // The router marks the pages it has opened: a step back from the login leads to one, not to a link.
  const isLink = !(inject(Location).getState() as { navigationId?: number } | null)?.navigationId;
  // The server may have ended the session that a window starts with.
  if (hasSession ? router.currentNavigation()?.id === 1 : isLink) start.rememberLink();
  // There is nothing to end, and a server address that was just entered must stay.
  if (!hasSession) return router.parseUrl('/start/login');
  if (!router.navigated) start.prepare();
  return true;
};

/** Opens the dashboard for a session that the server accepts, once its first chats are there. */
export const authGuard: CanActivateFn = async () => {
  const router = inject(Router);
  const start = inject(DashboardStart);
  if (!(await start.run())) return router.parseUrl('/logout');
  start.followLink();
  return true;
};
