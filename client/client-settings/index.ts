import type { Routes } from '@angular/router';
import { preferenceRoutes } from './preference-routes';

const accountRoutes: Routes = [
  {
    path: 'email',
    loadComponent: () => import('./email/email-settings.component').then((m) => m.EmailSettingsComponent),
  },
  {
    path: 'profile-info',
    loadComponent: () =>
      import('./profile/profile-info-settings.component').then((m) => m.ProfileInfoSettingsComponent),
  },
  {
    path: 'password',
    loadComponent: () =>
      import('./password/password-settings.component').then((m) => m.PasswordSettingsComponent),
  },
  {
    path: 'privacy',
    loadComponent: () =>
      import('./privacy/privacy-settings.component').then((m) => m.PrivacySettingsComponent),
  },
  {
    path: 'encryption',
    loadComponent: () =>
      import('./encryption/encryption-settings.component').then((m) => m.EncryptionSettingsComponent),
  },
  {
    path: 'language',
    loadComponent: () =>
      import('./language/language-settings.component').then((m) => m.LanguageSettingsComponent),
  },
  {
    path: 'security',
    loadComponent: () =>
      import('./security/security-settings.component').then((m) => m.SecuritySettingsComponent),
  },
];

/** Everything below "/client-settings". */
export const clientSettingsRoutes: Routes = [
  { path: '', pathMatch: 'full', redirectTo: 'email' },
  {
    path: '',
    loadComponent: () => import('./client-settings.component').then((m) => m.ClientSettingsComponent),
    children: [...accountRoutes, ...preferenceRoutes],
  },
  { path: '**', redirectTo: 'email' },
];
