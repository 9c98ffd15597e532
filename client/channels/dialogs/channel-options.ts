/*
 * Derives from the active organisation a signal of switches that tell the channel dialogs which
 * settings to offer.
 */
import { computed, inject } from '@angular/core';
import { CompanyFeaturesEnum, MarketplaceToolsEnum } from '@base/protocol/companies';
import { selectActiveCompany } from '@core/store/companies';
import { Store } from '@ngrx/store';

/** Which settings of a channel the active organisation offers. */
export function injectChannelOptions() {
  // `inject` ties the function to an injection context, such as a field initialiser. Until an
  // organisation is there, the switches below are false.
  const company = inject(Store).selectSignal(selectActiveCompany);
  return computed(() => ({
    openChannels: !!company()?.settings?.open_channels,
    autoDeletion: !!company()?.settings?.channel_message_ttl_enabled,
    readOnlyChannels: !!company()?.hasMarketplaceTool(MarketplaceToolsEnum.ReadOnlyChannels),
    managedChannels: !!company()?.hasFeature(CompanyFeaturesEnum.ManagedChannels),
    federation: !!company()?.hasFeature(CompanyFeaturesEnum.TolvarinConnect),
  }));
}
