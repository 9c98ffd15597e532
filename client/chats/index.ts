/*
 * Maps the addresses of the chat area to screens inside one common page, where a chat opens
 * through the same loader with or without a message id in its address.
 */
import type { Routes } from '@angular/router';
import { loadChatScreen } from './chat-screen';
import { ChatDefaultComponent } from './conversations/page/chat-default.component';
import { ChatPageComponent } from './conversations/page/chat-page.component';

/** Everything below "/chats". */
export const chatsRoutes: Routes = [
  {
    path: '',
    component: ChatPageComponent,
    children: [
      { path: '', pathMatch: 'full', component: ChatDefaultComponent },
      {
        path: 'threads',
        // Fetched when the route is first visited, unlike the two components imported above.
        loadComponent: () =>
          import('./sidebars/threads/chat-threads.component').then((m) => m.ChatThreadsComponent),
      },
      { path: 'messages/:chatType/:chatId', loadComponent: loadChatScreen },
      { path: 'messages/:chatType/:chatId/:messageId', loadComponent: loadChatScreen },
    ],
  },
];
