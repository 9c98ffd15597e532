import type { Routes } from '@angular/router';
import { PrintLayoutComponent } from './print-layout.component';

/** The pages of the outlet "print". Each ends by calling `onReady` or `onFailed` of `PrintService`. */
export const printRoutes: Routes = [
  {
    path: '',
    component: PrintLayoutComponent,
    children: [
      // Chat export
      {
        path: 'export/:chatType/:chatId/:from/:to',
        loadComponent: () => import('@chats/entries/export').then((m) => m.ExportComponent),
      },
      // Registration letters
      {
        path: 'export-registration',
        loadComponent: () =>
          import('@company-settings/entries/registration-letters').then(
            (m) => m.ExportUserRegistrationComponent,
          ),
      },
    ],
  },
];
