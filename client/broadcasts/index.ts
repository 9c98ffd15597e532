/*
 * Shows ChatBroadcastsComponent at the empty path of this route set.
 */
import type { Routes } from '@angular/router';
import { ChatBroadcastsComponent } from './chat-broadcasts.component';

export const broadcastsRoutes: Routes = [{ path: '', component: ChatBroadcastsComponent }];
