import type { Routes } from '@angular/router';
import { whenIdle } from '@base/when-idle';
import { ChatDefaultComponent } from './conversations/page/chat-default.component';
import { ChatPageComponent } from './conversations/page/chat-page.component';

const chatScreen = () =>
  import('./message-view/chat-messages.component').then((m) => m.ChatMessagesComponent);

// Most people open a chat next.
whenIdle(() => void chatScreen().catch(() => undefined));

/** Everything below "/chats". */
export const chatsRoutes: Routes = [
  {
    path: '',
    component: ChatPageComponent,
    children: [
      { path: '', pathMatch: 'full', component: ChatDefaultComponent },
      { path: 'messages/:chatType/:chatId', loadComponent: chatScreen },
      { path: 'messages/:chatType/:chatId/:messageId', loadComponent: chatScreen },
    ],
  },
];
