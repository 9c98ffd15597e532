/*
 * Defines the routes of the client settings: a shell component with one lazily loaded child per
 * page. The pages table maps each sidebar entry to its loader, and the route list is generated
 * from it, so the enum values are also the URL segments. An address without a page is redirected
 * to the email page. Each child carries the guard for unsaved work, which is therefore asked when
 * the user switches between pages as well as when the settings are left.
 */
import type { Route, Routes } from '@angular/router';
import { unsavedWorkGuard } from '@kit/modal/unsaved-work';
import { ClientSettingsSidebarType as Page } from './sections';

/**
 * As a Record over the enum, the table must name every page, or it does not compile. Changing an
 * enum value also changes that page's address.
 */
const pages: Record<Page, Route['loadComponent']> = {
  // The import sits inside a function, so a page's code is fetched when its route is first opened
  // and not together with this table.
  [Page.Email]: () => import('./email/email-settings.component').then((m) => m.EmailSettingsComponent),
  [Page.UserInfo]: () =>
    import('./profile/profile-info-settings.component').then((m) => m.ProfileInfoSettingsComponent),
  [Page.Presentation]: () =>
    import('./presentation/presentation-settings.component').then((m) => m.PresentationSettingsComponent),
  [Page.Password]: () =>
    import('./password/password-settings.component').then((m) => m.PasswordSettingsComponent),
  [Page.Privacy]: () =>
    import('./privacy/privacy-settings.component').then((m) => m.PrivacySettingsComponent),
  [Page.Encryption]: () =>
    import('./encryption/encryption-settings.component').then((m) => m.EncryptionSettingsComponent),
  [Page.Devices]: () => import('./devices/devices.component').then((m) => m.DevicesComponent),
  [Page.Companies]: () =>
    import('./companies/companies-overview.component').then((m) => m.CompaniesOverviewComponent),
  [Page.Register]: () =>
    import('./register-token/register-token-settings.component').then(
      (m) => m.RegisterTokenSettingsComponent,
    ),
  [Page.CallSettings]: () => import('./voip/voip-settings.component').then((m) => m.VoipSettingsComponent),
  [Page.Notifications]: () =>
    import('./local/notification-settings.component').then((m) => m.NotificationSettingsComponent),
  [Page.Appearance]: () =>
    import('./local/appearance-settings.component').then((m) => m.AppearanceSettingsComponent),
  [Page.Language]: () =>
    import('./language/language-settings.component').then((m) => m.LanguageSettingsComponent),
  [Page.Security]: () =>
    import('./security/security-settings.component').then((m) => m.SecuritySettingsComponent),
  [Page.Map]: () => import('./local/map-styles-settings.component').then((m) => m.MapStylesSettingsComponent),
  [Page.AutoStart]: () => import('./local/start-settings.component').then((m) => m.StartSettingsComponent),
  [Page.Proxy]: () => import('./local/proxy-settings.component').then((m) => m.ProxySettingsComponent),
  [Page.SignOut]: () => import('./local/sign-out-settings.component').then((m) => m.SignOutSettingsComponent),
  [Page.AboutTolvarin]: () => import('./about/legal-notice.component').then((m) => m.LegalNoticeComponent),
  [Page.Cache]: () =>
    import('./local/cachedata-settings.component').then((m) => m.CachedataSettingsComponent),
};

/** Everything below "/client-settings". */
export const clientSettingsRoutes: Routes = [
  { path: '', pathMatch: 'full', redirectTo: Page.Email },
  {
    path: '',
    // The shell's empty path consumes no part of the URL, so the children match directly below the
    // settings address. The redirect before it needs pathMatch 'full', because an empty path would
    // otherwise match every address as a prefix.
    loadComponent: () => import('./client-settings.component').then((m) => m.ClientSettingsComponent),
    children: Object.entries(pages).map(([path, loadComponent]) => ({
      path,
      loadComponent,
      canDeactivate: [unsavedWorkGuard],
    })),
  },
];
