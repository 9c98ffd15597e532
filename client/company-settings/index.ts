/*
 * Declares the lazily loaded routes of the company settings. Entering the area runs startVisit
 * once, then pageGuard decides on the child page; switching between pages asks only pageGuard
 * again. The providers sit on the parent route, so the pages share them, and AdministeredCompany
 * resolves to the same CompanySettingsService instance.
 */
import { inject } from '@angular/core';
import { type CanActivateChildFn, type CanActivateFn, Router, type Routes } from '@angular/router';
import { unsavedWorkGuard } from '@kit/modal/unsaved-work';
import { provideState } from '@ngrx/store';
import { AdministeredCompany } from '@widgets/role-picker/administered-company';
import { CompanySettingsService } from './company-settings.service';
import { CompanySettingsSidebarType as Page, pages } from './pages';
import { userImportAsyncTokens } from './user-import/user-import-tokens';
import { provideActiveSidebarUser } from './users/active-sidebar-user';

/** Runs before the guard of the first page, which so sees the rights in the active organisation. */
const startVisit: CanActivateFn = () => {
  inject(CompanySettingsService).startVisit();
  return true;
};

/**
 * A refused page turns into a redirect to the info page. mayOpen therefore has to accept the info
 * path, or the redirect would meet the same refusal again.
 */
const pageGuard: CanActivateChildFn = (route) =>
  inject(CompanySettingsService).mayOpen(route.routeConfig?.path) ||
  inject(Router).parseUrl(`/company-settings/${Page.Info}`);

/** Everything below "/company-settings". */
export const companySettingsRoutes: Routes = [
  {
    path: '',
    loadComponent: () => import('./frame/company-settings.component').then((m) => m.CompanySettingsComponent),
    providers: [
      provideActiveSidebarUser(),
      provideState(userImportAsyncTokens),
      { provide: AdministeredCompany, useExisting: CompanySettingsService },
    ],
    canActivate: [startVisit],
    canActivateChild: [pageGuard],
    children: [
      { path: '', pathMatch: 'full', redirectTo: Page.Info },
      {
        path: Page.Info,
        // This page has nothing to edit, so it goes without the unsavedWorkGuard that the pages
        // spread in below carry.
        loadComponent: () => import('./info/company-info.component').then((m) => m.CompanyInfoComponent),
      },
      ...pages.map(({ path, load }) => ({ path, loadComponent: load, canDeactivate: [unsavedWorkGuard] })),
    ],
  },
];
