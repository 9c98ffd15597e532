import type { Routes } from '@angular/router';
import { ContactListPane } from '@kit/avatar/avatar-services';
import { provideUserVerification } from '@kit/avatar/key-verification.service';
import { ResponsiveWebAppService } from '../responsive-web-app.service';
import { DashboardComponent } from './dashboard.component';

/** The screens of a signed-in user. An area is listed here once it works. */
export const dashboardRoutes: Routes = [
  {
    path: '',
    component: DashboardComponent,
    providers: [
      provideUserVerification(),
      { provide: ContactListPane, useExisting: ResponsiveWebAppService },
    ],
    children: [
      { path: '', pathMatch: 'full', redirectTo: '/chats' },
      { path: 'chats', loadChildren: () => import('@chats/index').then((m) => m.chatsRoutes) },
    ],
  },
];
