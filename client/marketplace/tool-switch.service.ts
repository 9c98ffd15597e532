/*
 * Sends the request to activate or deactivate a tool, then brings the organisation's list of tools
 * in the store into line with the result. Where the store cannot show the change, or the server
 * refused it, outdated$ fires instead, so that whoever shows the catalogue can react.
 */
import { Injectable, inject } from '@angular/core';
import { ManageService } from '@api/manage/manage.service';
import { Company } from '@core/models/company/company';
import type { MarketplaceToolsEnum } from '@base/protocol/companies';
import type { MarketplaceModule } from '@core/models/company/marketplace-module';
import { CompanyAction, CompanyActionType, selectCompanies } from '@core/store/companies';
import { Store } from '@ngrx/store';
import { Subject, firstValueFrom } from 'rxjs';

/** Switches an organisation's tools on and off, on the server and in the store. */
@Injectable({ providedIn: 'root' })
export class ToolSwitchService {
  private readonly manage = inject(ManageService);
  private readonly store = inject(Store);
  private readonly companies = this.store.selectSignal(selectCompanies);

  private readonly outdated = new Subject<void>();
  /** The catalogue may differ from the server's, although the store's list of tools has not changed. */
  readonly outdated$ = this.outdated.asObservable();

  async switchTool(companyId: number, tool: MarketplaceModule, on: boolean): Promise<boolean> {
    // Without an id no request is possible; this counts as failed, but outdated$ stays silent.
    if (!tool.id) return false;
    const result = await firstValueFrom(
      on
        ? this.manage.activateMarketplaceModule(tool.id, companyId)
        : this.manage.deactivateMarketplaceModule(tool.id, companyId),
    );
    if (result !== true) {
      console.error(
        `[ERROR] MarketplaceComponent.toggleMarketplace failed to activate module ${tool.name}`,
        result,
      );
      this.outdated.next();
      return false;
    }
    // Looked up after the request, so the update builds on the organisation as the store holds it
    // now.
    const company = this.companies().find(({ id }) => id === companyId);
    const identifier = tool.identifier as MarketplaceToolsEnum;
    // With the organisation missing or its list already as wanted, a dispatch would change
    // nothing, so outdated$ reports instead.
    if (!company || company.hasMarketplaceTool(identifier) === on) this.outdated.next();
    else {
      // Taking the identifier out first keeps it from appearing twice when it is added.
      const others = company.marketplaceTools.filter((other) => other !== identifier);
      // A new Company leaves the store's object untouched and keeps methods such as
      // hasMarketplaceTool, which a plain spread would lose.
      const changed = Object.assign(new Company(), company, {
        marketplaceTools: on ? [...others, identifier] : others,
      });
      this.store.dispatch(new CompanyAction(CompanyActionType.UPDATE_COMPANY, changed));
    }
    return true;
  }
}
