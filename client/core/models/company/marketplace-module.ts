import type { MarketplaceModuleJson, MarketplaceModuleTextsJson } from '@base/protocol/companies';
import { integer, integerOr, listOfValues, text, type Loose } from '../reading';

export class MarketplaceModule {
  id = 0;
  /** for a built-in tool a `MarketplaceToolsEnum` value */
  identifier = '';
  name = '';
  description = '';
  iconUrl = '';
  sliderUrls: string[] = [];
  maintainerName = '';
  maintainerContact = '';
  type = '';
  /** names separated by blanks */
  tags = '';
  /** unix seconds, as is `activatedAt` */
  registeredAt: number | null = null;
  activatedAt: number | null = null;
  /** user id */
  activatedBy: number | null = null;

  deserialize(json: Loose<MarketplaceModuleJson>): this | null {
    if (!json) return null;
    this.id = integerOr(json.id, 0);
    this.identifier = text(json.identifier);
    this.name = text(json.name);
    this.description = text(json.description);
    this.iconUrl = text(json.icon_url);
    this.sliderUrls = listOfValues(json.slider_urls);
    this.maintainerName = text(json.maintainer_name);
    this.maintainerContact = text(json.maintainer_contact);
    this.type = text(json.type);
    this.tags = text(json.tags);
    this.registeredAt = integer(json.registered_at);
    this.activatedAt = integer(json.activated_at);
    this.activatedBy = integer(json.activated_by);
    return this;
  }
}

/** What an administrator reads before switching a tool on or off. */
export class MarketplaceModuleTexts {
  disableBody = '';
  disableHeadline = '';
  enableAbout = '';
  enableDisclaimer = '';
  enableHeadline = '';
  enableHint = '';

  constructor(readonly id: number) {}

  deserialize(json: Loose<MarketplaceModuleTextsJson>): this | null {
    if (!json) return null;
    this.disableBody = text(json.disable_body);
    this.disableHeadline = text(json.disable_headline);
    this.enableAbout = text(json.enable_about);
    this.enableDisclaimer = text(json.enable_disclaimer);
    this.enableHeadline = text(json.enable_headline);
    this.enableHint = text(json.enable_hint);
    return this;
  }
}
