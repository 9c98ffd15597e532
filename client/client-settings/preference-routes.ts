import type { Routes } from '@angular/router';

/** The pages about devices, organisations and this client. */
export const preferenceRoutes: Routes = [
  {
    path: 'map-styles',
    loadComponent: () =>
      import('./local/map-styles-settings.component').then((m) => m.MapStylesSettingsComponent),
  },
  {
    path: 'proxy',
    loadComponent: () => import('./local/proxy-settings.component').then((m) => m.ProxySettingsComponent),
  },
  {
    path: 'notifications',
    loadComponent: () =>
      import('./local/notification-settings.component').then((m) => m.NotificationSettingsComponent),
  },
  {
    path: 'appearance',
    loadComponent: () =>
      import('./local/appearance-settings.component').then((m) => m.AppearanceSettingsComponent),
  },
  {
    path: 'autostart',
    loadComponent: () => import('./local/start-settings.component').then((m) => m.StartSettingsComponent),
  },
  {
    path: 'cachedata',
    loadComponent: () =>
      import('./local/cachedata-settings.component').then((m) => m.CachedataSettingsComponent),
  },
  {
    path: 'devices',
    loadComponent: () => import('./devices/devices.component').then((m) => m.DevicesComponent),
  },
  {
    path: 'companies',
    loadComponent: () =>
      import('./companies/companies-overview.component').then((m) => m.CompaniesOverviewComponent),
  },
  {
    path: 'register-token',
    loadComponent: () =>
      import('./register-token/register-token-settings.component').then(
        (m) => m.RegisterTokenSettingsComponent,
      ),
  },
  {
    path: 'voip',
    loadComponent: () => import('./voip/voip-settings.component').then((m) => m.VoipSettingsComponent),
  },
  {
    path: 'presentation',
    loadComponent: () =>
      import('./presentation/presentation-settings.component').then((m) => m.PresentationSettingsComponent),
  },
  {
    path: 'about',
    loadComponent: () => import('./about/legal-notice.component').then((m) => m.LegalNoticeComponent),
  },
  {
    path: 'sign-out',
    loadComponent: () =>
      import('./local/sign-out-settings.component').then((m) => m.SignOutSettingsComponent),
  },
];
