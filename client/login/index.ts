import type { Routes } from '@angular/router';
import { loginGuard } from './form/login.guard';
import { setPrivateKeyGuard } from './keys/set-private-key.guard';
import { logoutGuard } from './logout/logout.guard';

/** Everything below "/start": what a person sees before there is a session, or a private key for it. */
export const startRoutes: Routes = [
  {
    path: '',
    loadComponent: () => import('./start/start.component').then((m) => m.StartComponent),
    children: [
      { path: '', pathMatch: 'full', redirectTo: 'login' },
      {
        path: 'login',
        canActivate: [loginGuard],
        loadComponent: () => import('./form/login-form.component').then((m) => m.LoginFormComponent),
      },
      {
        path: 'login/:deviceId/:clientSecret',
        loadComponent: () => import('./form/link-login.component').then((m) => m.LinkLoginComponent),
      },
      ...['register', 'register/:token'].map((path) => ({
        path,
        loadComponent: () =>
          import('./registration/registration.component').then((m) => m.RegistrationComponent),
      })),
      ...['password-reset/:email', 'password-reset/:email/:token'].map((path) => ({
        path,
        loadComponent: () =>
          import('./password-reset/password-reset.component').then((m) => m.PasswordResetComponent),
      })),
      {
        path: 'verify-authentication/:authToken',
        loadComponent: () =>
          import('./approval/verify-authentication.component').then((m) => m.VerifyAuthenticationComponent),
      },
      {
        path: 'set-private-key',
        canActivate: [setPrivateKeyGuard],
        loadComponent: () => import('./keys/set-private-key.component').then((m) => m.SetPrivateKeyComponent),
      },
      { path: '**', redirectTo: 'login' },
    ],
  },
];

/** The page "/logout", which ends the session. */
export const logoutRoutes: Routes = [
  {
    path: '',
    canActivate: [logoutGuard],
    loadComponent: () => import('./logout/logout.component').then((m) => m.LogoutComponent),
  },
];

/** Gives old keys a signing key; is in the dashboard, which fetches it once its first picture is there. */
export const loadKeyMigration = () =>
  import('./keys/key-migration.component').then((m) => m.KeyMigrationComponent);
