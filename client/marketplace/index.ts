/*
 * Maps the marketplace's own root path to its page.
 */
import type { Routes } from '@angular/router';
import { MarketplaceComponent } from './marketplace.component';

export const marketplaceRoutes: Routes = [{ path: '', component: MarketplaceComponent }];
