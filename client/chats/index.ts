import type { Routes } from '@angular/router';

/** Everything below "/chats". */
export const chatsRoutes: Routes = [];
