/*
 * Combines the active company and the user's permissions from the store into one signal, which
 * follows later changes of either. It is false while one of them is missing, and has to be called
 * in an injection context.
 */
import { computed, inject, type Signal } from '@angular/core';
import { MarketplaceToolsEnum } from '@base/protocol/companies';
import { selectActiveCompany } from '@core/store/companies';
import { selectPermissions } from '@core/store/permissions';
import { Store } from '@ngrx/store';

/** Whether the active organisation has calls and lets this user start them. */
export function injectMayCall(): Signal<boolean> {
  const company = inject(Store).selectSignal(selectActiveCompany);
  const permissions = inject(Store).selectSignal(selectPermissions);
  return computed(
    () => !!company()?.hasMarketplaceTool(MarketplaceToolsEnum.Voip) && !!permissions()?.createVoipCalls,
  );
}
