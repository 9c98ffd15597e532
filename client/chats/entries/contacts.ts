import type { Routes } from '@angular/router';
import { ContactDefaultComponent } from '../contacts/contact-default.component';
import { ContactsComponent } from '../contacts/contacts.component';
import { UserProfileComponent } from '../contacts/user-profile.component';

/** Everything below "/contacts". */
export const contactsRoutes: Routes = [
  {
    path: '',
    component: ContactsComponent,
    children: [
      { path: '', pathMatch: 'full', component: ContactDefaultComponent },
      { path: 'profile/:id', component: UserProfileComponent },
    ],
  },
];
