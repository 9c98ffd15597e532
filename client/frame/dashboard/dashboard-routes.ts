import type { Routes } from '@angular/router';
import { DashboardComponent } from './dashboard.component';

/** The screens of a signed-in user. An area is listed here once it works. */
export const dashboardRoutes: Routes = [
  {
    path: '',
    component: DashboardComponent,
    children: [
      { path: '', pathMatch: 'full', redirectTo: '/chats' },
      { path: 'chats', loadChildren: () => import('@chats/index').then((m) => m.chatsRoutes) },
    ],
  },
];
