import { createFeatureSelector } from '@ngrx/store';
import { type PayloadAction, valueReducer } from './slice';

/** The panels of the right sidebar; one is open at a time. */
export enum ActiveSidebarTypeEnum {
  CloudUpload = 'cloud-upload',
  CloudDownload = 'cloud-download',
  Cloud = 'cloud',
  Notifications = 'notifications',
  MessageInfo = 'message-info',
  MessageReactions = 'message-reactions',
  MessageSeenList = 'message-seen-list',
  ChatInfo = 'chat-info',
  UserInfo = 'user-info',
  UserInfoSidebar = 'user-info-sidebar',
  Threads = 'threads',
  CloudInfo = 'cloud-info',
  Closed = '',
}

/** The panels beside an open chat. The values are stored. */
export enum ChatSidebarType {
  ChatInfo = 'chat-info',
  ChatFiles = 'chat-files',
  ChatMembers = 'chat-members',
  ChatMembersRequested = 'chat-members-requested',
  ChatMembersPending = 'chat-members-pending',
  FlaggedMessages = 'flagged-messages',
  ChatKeySignature = 'chat-key-signature',
  WebhooksList = 'webhook-list',
  CollaboardList = 'collaboard-list',
}

/** Opens a panel; null closes the open one. */
export class SetActiveSidebarChatTypeAction implements PayloadAction {
  readonly type = 'SET_ACTIVE_SIDEBAR_CHAT_TYPE';
  constructor(readonly payload: ActiveSidebarTypeEnum | null) {}
}

/** True when a screen opened the panel for something of its own. */
export class SetActiveSidebarChatAction implements PayloadAction {
  readonly type = 'SET_ACTIVE_SIDEBAR_CHAT';
  constructor(readonly payload: boolean) {}
}

export const chatActiveSidebarTypeReducer = valueReducer<ActiveSidebarTypeEnum | null>(
  'SET_ACTIVE_SIDEBAR_CHAT_TYPE',
  null,
);
export const chatActiveSidebarReducer = valueReducer<boolean | null>('SET_ACTIVE_SIDEBAR_CHAT', null);

export const selectActiveSidebarType = createFeatureSelector<ActiveSidebarTypeEnum | null>(
  'chatActiveSidebarType',
);
