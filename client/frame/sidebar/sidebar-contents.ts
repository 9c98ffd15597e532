import type { Type } from '@angular/core';
import { ActiveSidebarTypeEnum } from '@core/store/active-sidebar';

type Load = () => Promise<Type<unknown>>;

const loadTransfersPanel: Load = () =>
  import('@files/entries/transfers-panel').then((m) => m.TransfersPanelComponent);

/**
 * The component of each panel. It is given those of the inputs `chat`, `isBroadcast` and `activeSidebarType` that it
 * declares, and closes through an output `onClose` or `notify`. Panels that share a component share its instance.
 */
export const sidebarPanels: Partial<Record<ActiveSidebarTypeEnum, Load>> = {
  [ActiveSidebarTypeEnum.Notifications]: () =>
    import('../notifications/notification-center.component').then((m) => m.NotificationCenterComponent),
  // Chats
  [ActiveSidebarTypeEnum.ChatInfo]: () =>
    import('@chats/entries/chat-info').then((m) => m.ActiveChatInfoComponent),
  [ActiveSidebarTypeEnum.Threads]: () =>
    import('@chats/entries/thread-panel').then((m) => m.SidebarThreadsComponent),
  // Messages
  [ActiveSidebarTypeEnum.MessageInfo]: () =>
    import('@chats/entries/message-panels').then((m) => m.MessageInfoComponent),
  [ActiveSidebarTypeEnum.MessageReactions]: () =>
    import('@chats/entries/message-panels').then((m) => m.MessageReactionsComponent),
  [ActiveSidebarTypeEnum.MessageSeenList]: () =>
    import('@chats/entries/message-panels').then((m) => m.MessageSeenListComponent),
  // Transfers
  [ActiveSidebarTypeEnum.CloudUpload]: loadTransfersPanel,
  [ActiveSidebarTypeEnum.CloudDownload]: loadTransfersPanel,
  // File storage
  [ActiveSidebarTypeEnum.Cloud]: () => import('@files/entries/chat-cloud').then((m) => m.ChatCloudComponent),
  [ActiveSidebarTypeEnum.CloudInfo]: () =>
    import('@files/entries/file-details').then((m) => m.CloudRightInfoComponent),
  // Administration
  [ActiveSidebarTypeEnum.UserInfo]: () =>
    import('@company-settings/entries/user-info').then((m) => m.UserInfoComponent),
};

/** The buttons that features add to the icon column, from the top. */
export const sidebarButtons: readonly Load[] = [
  () => import('../notifications/notification-bell.component').then((m) => m.NotificationBellComponent),
  // Transfers
  () => import('@files/entries/transfers-button').then((m) => m.TransfersButtonComponent),
  // Screen recording
  () => import('@calls/entries/recording-sign').then((m) => m.RecordingSignComponent),
];

/** Panels whose close button leads back to another panel. */
export const parentPanels: Partial<Record<ActiveSidebarTypeEnum, ActiveSidebarTypeEnum>> = {
  [ActiveSidebarTypeEnum.MessageReactions]: ActiveSidebarTypeEnum.MessageInfo,
  [ActiveSidebarTypeEnum.MessageSeenList]: ActiveSidebarTypeEnum.MessageInfo,
};

export const panelsClosedBySwipe: ReadonlySet<ActiveSidebarTypeEnum> = new Set([
  ActiveSidebarTypeEnum.MessageInfo,
  ActiveSidebarTypeEnum.MessageReactions,
  ActiveSidebarTypeEnum.MessageSeenList,
  ActiveSidebarTypeEnum.Notifications,
  ActiveSidebarTypeEnum.CloudUpload,
  ActiveSidebarTypeEnum.CloudDownload,
]);
