import { inject } from '@angular/core';
import { Router, type Routes } from '@angular/router';
import { PrintService } from '@kit/print/print.service';
import { SplashScreenService } from '@messaging/data-load/splash-screen.service';
import { authGuard, sessionGuard } from './auth.guard';

/** The gallery of the kit; production builds leave it out. */
const developmentRoutes: Routes = ngDevMode
  ? [
      {
        path: 'kit',
        canActivate: [
          () => {
            inject(SplashScreenService).isLoading$.next(false);
            return true;
          },
        ],
        loadComponent: () => import('@kit/gallery/gallery.component').then((m) => m.GalleryComponent),
      },
    ]
  : [];

/** Every branch is loaded when it is first entered. The first match wins. */
export const appRoutes: Routes = [
  ...developmentRoutes,
  { path: 'logout', loadChildren: () => import('@login/index').then((m) => m.logoutRoutes) },
  { path: 'start', loadChildren: () => import('@login/index').then((m) => m.startRoutes) },
  { path: 'register', pathMatch: 'full', redirectTo: '/start/register' },
  { path: 'register/:token', redirectTo: '/start/register/:token' },
  {
    path: 'print',
    outlet: 'print',
    // Only a print job opens a print page; an address does not.
    canActivate: [() => inject(PrintService).isPrinting$.value || inject(Router).parseUrl('/chats')],
    loadChildren: () => import('./print/print-routes').then((m) => m.printRoutes),
  },
  {
    path: '',
    canMatch: [sessionGuard],
    canActivate: [authGuard],
    loadChildren: () => import('./dashboard/dashboard-routes').then((m) => m.dashboardRoutes),
  },
  { path: '**', redirectTo: '/chats' },
];
