import type { Company } from '@core/models/company/company';
import { CompanyFeaturesEnum, MarketplaceToolsEnum } from '@base/protocol/companies';
import type { Permissions } from '@core/models/company/permissions';
import { IconBaseEnum } from '@kit/icon/icon-table';

/** The current user's rights and organisation; none until they are loaded. */
export interface Viewer {
  company: Company | null;
  permissions: Permissions | null;
}

/** One area of the client and its entry in the navigation bar. */
export interface Area {
  /** The first part of its address. */
  path: string;
  icon: IconBaseEnum;
  /** Translation key. */
  title: string;
  /** Who may enter it; without a rule everybody. */
  isOpenTo?: (viewer: Viewer) => boolean;
  /** To whom the navigation bar offers it, if not to everybody who may enter. */
  isOfferedTo?: (viewer: Viewer) => boolean;
  /** Has no room on a phone. */
  isWide?: boolean;
  /** Begins a group of its own. */
  hasLine?: boolean;
}

const withTool =
  (tool: MarketplaceToolsEnum) =>
  ({ company }: Viewer) =>
    !!company?.hasMarketplaceTool(tool);

/** In the order of the navigation bar. */
export const areas: readonly Area[] = [
  { path: 'chats', icon: IconBaseEnum.Chat, title: 'dashboard.navigation.titles.chats' },
  { path: 'cloud', icon: IconBaseEnum.Cloud, title: 'dashboard.navigation.titles.filestorage' },
  {
    path: 'contacts',
    icon: IconBaseEnum.Group,
    title: 'dashboard.navigation.titles.contacts',
    isOpenTo: ({ permissions }) => !!permissions?.listUsers,
  },
  {
    path: 'marketplace',
    icon: IconBaseEnum.Marketplace,
    title: 'dashboard.navigation.titles.marketplace',
    isOpenTo: ({ company }) => !!company?.hasFeature(CompanyFeaturesEnum.Marketplace),
    isOfferedTo: ({ permissions }) => !!permissions?.adminMarketplaceAccess,
    hasLine: true,
  },
  {
    path: 'broadcasts',
    icon: IconBaseEnum.Broadcast,
    title: 'dashboard.chats.chatList.broadcasts',
    isOpenTo: withTool(MarketplaceToolsEnum.Broadcasts),
    isOfferedTo: ({ permissions }) => !!permissions?.createBroadcastMessages,
  },
  {
    path: 'calendar',
    icon: IconBaseEnum.Calendar,
    title: 'dashboard.navigation.titles.calendar',
    isOpenTo: withTool(MarketplaceToolsEnum.Calendar),
    isWide: true,
  },
  {
    path: 'collaboard',
    icon: IconBaseEnum.Collaboard,
    title: 'dashboard.navigation.titles.collaboard',
    isOpenTo: withTool(MarketplaceToolsEnum.Collaboard),
    isWide: true,
  },
  {
    path: 'conference',
    icon: IconBaseEnum.Videocam,
    title: 'dashboard.navigation.titles.conference',
    // Somebody of another organisation may still invite the user.
    isOfferedTo: withTool(MarketplaceToolsEnum.Voip),
  },
  {
    path: 'surveys',
    icon: IconBaseEnum.SurveyIcon,
    title: 'dashboard.navigation.titles.surveys',
    isOpenTo: withTool(MarketplaceToolsEnum.Surveys),
    isWide: true,
  },
];

/** The areas that this viewer's navigation bar offers. */
export const offeredAreas = (viewer: Viewer): Area[] =>
  areas.filter(
    ({ isOpenTo, isOfferedTo }) => (isOpenTo?.(viewer) ?? true) && (isOfferedTo?.(viewer) ?? true),
  );
