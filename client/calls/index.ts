/*
 * Routes to the conference, either bare or with a chat's type and id.
 */
import type { Routes } from '@angular/router';
import { ConferenceComponent } from './conference/conference.component';

export const conferenceRoutes: Routes = [
  { path: '', component: ConferenceComponent },
  { path: ':chatType/:chatId', component: ConferenceComponent },
];
