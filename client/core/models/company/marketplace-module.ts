import type { MarketplaceModuleJson, MarketplaceModuleTextsJson } from '@base/protocol/companies';
import { integer, integerOrZero, listOfValues, modelOf, text } from '../reading';

export class MarketplaceModule extends modelOf<MarketplaceModuleJson>()({
  id: integerOrZero,
  /** for a built-in tool a `MarketplaceToolsEnum` value */
  identifier: text,
  name: text,
  description: text,
  iconUrl: text,
  sliderUrls: listOfValues<string>,
  maintainerName: text,
  maintainerContact: text,
  type: text,
  /** names separated by blanks */
  tags: text,
  /** unix seconds, as is `activatedAt` */
  registeredAt: integer,
  activatedAt: integer,
  /** user id */
  activatedBy: integer,
}) {}

/** What an administrator reads before switching a tool on or off. */
export class MarketplaceModuleTexts extends modelOf<MarketplaceModuleTextsJson>()({
  disableBody: text,
  disableHeadline: text,
  enableAbout: text,
  enableDisclaimer: text,
  enableHeadline: text,
  enableHint: text,
}) {
  constructor(readonly id: number) {
    super();
  }
}
