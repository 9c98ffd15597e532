import type { Routes } from '@angular/router';

const chatScreen = () =>
  import('./message-view/chat-messages.component').then((m) => m.ChatMessagesComponent);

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
      { path: 'messages/:chatType/:chatId', loadComponent: chatScreen },
      { path: 'messages/:chatType/:chatId/:messageId', loadComponent: chatScreen },
    ],
  },
];
