import type { Routes } from '@angular/router';

/** Everything below "/chats". */
export const chatsRoutes: Routes = [
  {
    path: '',
    loadComponent: () => import('./conversations/page/chat-page.component').then((m) => m.ChatPageComponent),
    children: [
      {
        path: '',
        pathMatch: 'full',
        loadComponent: () =>
          import('./conversations/page/chat-default.component').then((m) => m.ChatDefaultComponent),
      },
    ],
  },
];
