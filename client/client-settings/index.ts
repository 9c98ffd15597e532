import type { Routes } from '@angular/router';

/** Everything below "/client-settings". Addresses of pages that are not there yet lead to the first that is. */
export const clientSettingsRoutes: Routes = [
  {
    path: 'sign-out',
    loadComponent: () => import('./sign-out-settings.component').then((m) => m.SignOutSettingsComponent),
  },
  { path: '**', redirectTo: 'sign-out' },
];

/** The page that the settings open with. */
export const settingsEntry = '/client-settings/sign-out';

/** Until it is there, the user's picture leads nowhere. */
export const hasProfilePage = clientSettingsRoutes.some(({ path }) => path === 'profile-info');
