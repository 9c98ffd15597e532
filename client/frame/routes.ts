import { inject } from '@angular/core';
import type { Routes } from '@angular/router';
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
  { path: 'register', redirectTo: '/start/register' },
  { path: 'register/:token', redirectTo: '/start/register/:token' },
  {
    path: '',
    canMatch: [sessionGuard],
    canActivate: [authGuard],
    loadChildren: () => import('./dashboard/dashboard-routes').then((m) => m.dashboardRoutes),
  },
  { path: '**', redirectTo: '/chats' },
];
