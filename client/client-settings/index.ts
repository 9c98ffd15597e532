import type { Routes } from '@angular/router';
import { preferenceRoutes } from './preference-routes';

/** Everything below "/client-settings". Addresses of pages that are not there yet lead to the first that is. */
export const clientSettingsRoutes: Routes = [
  { path: '', pathMatch: 'full', redirectTo: 'sign-out' },
  {
    path: '',
    loadComponent: () => import('./client-settings.component').then((m) => m.ClientSettingsComponent),
    children: preferenceRoutes,
  },
  { path: '**', redirectTo: 'sign-out' },
];

/** The page that the settings open with. */
export const settingsEntry = '/client-settings/sign-out';

/** Until it is there, the user's picture leads nowhere. */
export const hasProfilePage = preferenceRoutes.some(({ path }) => path === 'profile-info');
