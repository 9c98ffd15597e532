import type { Routes } from '@angular/router';

/** Everything below "/start". */
export const startRoutes: Routes = [];

/** The page "/logout", which ends the session. */
export const logoutRoutes: Routes = [];
