import { effect, inject, untracked } from '@angular/core';
import type { MarketplaceToolsEnum } from '@base/protocol/companies';
import { selectActiveCompany } from '@core/store/companies';
import { Store } from '@ngrx/store';

/** Runs `leave` once the active organisation lacks the tool that the calling screen belongs to. */
export function leaveWithoutTool(tool: MarketplaceToolsEnum, leave: () => void): void {
  const company = inject(Store).selectSignal(selectActiveCompany);
  effect(() => {
    if (!company()?.hasMarketplaceTool(tool)) untracked(leave);
  });
}
