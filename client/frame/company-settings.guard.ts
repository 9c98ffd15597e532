import { inject } from '@angular/core';
import type { CanActivateFn } from '@angular/router';
import { selectActiveCompany } from '@core/store/companies';
import { Store } from '@ngrx/store';

/** Opens the organisation's settings to whoever administers something in the active one. */
export const companySettingsGuard: CanActivateFn = () =>
  !!inject(Store).selectSignal(selectActiveCompany)()?.hasAdminPermission;
