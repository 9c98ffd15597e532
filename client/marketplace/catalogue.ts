import { contains } from '@base/text/searching';
import type { MarketplaceModule } from '@core/models/company/marketplace-module';

/** In the order of the page. */
export enum MarketplaceToolType {
  Loved = 'love',
  Official = 'official',
  ThirdParty = 'thirdparty',
}

export enum MarketplaceTag {
  All = 'All',
  Collaboration = 'Collaboration',
  Communication = 'Communication',
  Productivity = 'Productivity',
}

/** A search and a chip do not combine: the later one decides. */
export type ToolFilter = { term: string } | { tag: MarketplaceTag };

export function groupsOf(tools: readonly MarketplaceModule[], filter: ToolFilter) {
  const shown = tools.filter((tool) => matches(tool, filter));
  return Object.values(MarketplaceToolType)
    .map((type) => ({ type, tools: shown.filter((tool) => tool.type === type) }))
    .filter((group) => group.tools.length);
}

/** A tag that this client does not know is shown as the server names it. */
export const tagTextsOf = ({ tags }: MarketplaceModule): string[] =>
  tags
    .split(' ')
    .filter(Boolean)
    .map((tag) => (Object.hasOwn(MarketplaceTag, tag) ? `dashboard.marketplace.filter.${tag}` : tag));

function matches({ name, tags }: MarketplaceModule, filter: ToolFilter): boolean {
  if ('tag' in filter) return filter.tag === MarketplaceTag.All || tags.includes(filter.tag);
  return [name, tags].some((text) => contains(text, filter.term));
}
