/*
 * Maps the addresses of a signed-in user to screens that all open inside DashboardComponent, so
 * the frame stays while they change. The providers on the parent route are shared by the frame and
 * the screens; those with useExisting hand out the same instance under a second token. The code of
 * the screens is fetched by dynamic imports when an address needs it.
 */
import type { Routes } from '@angular/router';
import { provideScreenRecorder } from '@calls/entries/provide-screen-recorder';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ContactListPane } from '@kit/avatar/avatar-services';
import { provideUserVerification } from '@kit/avatar/key-verification.service';
import { areaGuard, companySettingsGuard } from '../area.guard';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { ServerLine } from '@kit/panels/server-line';
import { DashboardComponent } from './dashboard.component';
import { provideMarkdownCheck } from './provide-markdown-check';

/**
 * Shared by the three search addresses, which differ only in their parameters; the module is
 * fetched once however often this is called.
 */
const loadSearch = () => import('@chats/entries/search').then((m) => m.SearchPageComponent);

/** The screens of a signed-in user. */
export const dashboardRoutes: Routes = [
  {
    path: '',
    component: DashboardComponent,
    canActivateChild: [areaGuard],
    providers: [
      provideUserVerification(),
      provideMarkdownCheck(),
      provideScreenRecorder(),
      { provide: ContactListPane, useExisting: ResponsiveWebAppService },
      { provide: ServerLine, useExisting: SocketConnectionService },
    ],
    children: [
      { path: '', pathMatch: 'full', redirectTo: '/chats' },
      { path: 'chats', loadChildren: () => import('@chats/index').then((m) => m.chatsRoutes) },
      { path: 'cloud', loadChildren: () => import('@files/index').then((m) => m.cloudRoutes) },
      {
        path: 'contacts',
        // The router fetches lazy routes while it matches the address, before areaGuard is asked.
        // The guard therefore decides whether the area opens, not whether its code is loaded.
        loadChildren: () => import('@chats/entries/contacts').then((m) => m.contactsRoutes),
      },
      { path: 'global-search/:chatType/:chatId', loadComponent: loadSearch },
      { path: 'global-search', loadComponent: loadSearch },
      // Stored addresses: empty parameters stood for all chats, and each reload drops one.
      { path: 'global-search/:chatType', loadComponent: loadSearch },
      { path: 'broadcasts', loadChildren: () => import('@broadcasts/index').then((m) => m.broadcastsRoutes) },
      {
        path: 'marketplace',
        // The guard asks only who may enter, not to whom the bar offers the area: with the feature
        // but without the administrator's right, this address still opens.
        loadChildren: () => import('@marketplace/index').then((m) => m.marketplaceRoutes),
      },
      { path: 'surveys', loadChildren: () => import('@surveys/index').then((m) => m.surveysRoutes) },
      { path: 'conference', loadChildren: () => import('@calls/index').then((m) => m.conferenceRoutes) },
      { path: 'calendar', loadChildren: () => import('@calendar/index').then((m) => m.calendarRoutes) },
      { path: 'collaboard', loadChildren: () => import('@channels/index').then((m) => m.collaboardRoutes) },
      {
        path: 'client-settings',
        // Has no entry in the table of areas, and areaGuard lets unknown paths pass.
        loadChildren: () => import('@client-settings/index').then((m) => m.clientSettingsRoutes),
      },
      {
        path: 'company-settings',
        canActivate: [companySettingsGuard],
        // Also unknown to areaGuard, so the guard named on this route is the one that protects it.
        loadChildren: () => import('@company-settings/index').then((m) => m.companySettingsRoutes),
      },
    ],
  },
];
