/*
 * Maps each type of chat sidebar to the component that fills it and to the extra inputs it needs.
 * `load` imports the component only when it is called, so a panel's code need not be fetched
 * before it is wanted. The three member views share one component and differ only in the filter
 * they pass.
 */
import type { Type } from '@angular/core';
import { ChannelMembersFilter } from '@core/models/chats/chat';
import { ChatSidebarType } from '@messaging/chats/chat-messages-sidebar.service';

/** A component around an `app-aside`, with an input `chat`. It is created anew for each chat. */
export interface SidebarPanel {
  load: () => Promise<Type<unknown>>;
  /** Its inputs other than `chat`. */
  inputs?: Record<string, unknown>;
}

/**
 * The key `membersToShow` must match the input's name in ChatMembersComponent; `inputs` is loosely
 * typed, so the compiler would not notice a renamed input.
 */
const members = (membersToShow: ChannelMembersFilter): SidebarPanel => ({
  load: () => import('./members/chat-members.component').then((m) => m.ChatMembersComponent),
  inputs: { membersToShow },
});

/**
 * The `Record` type demands an entry for every `ChatSidebarType`, so adding a type without a panel
 * fails to compile.
 */
export const sidebarPanels: Record<ChatSidebarType, SidebarPanel> = {
  [ChatSidebarType.ChatFiles]: {
    load: () => import('@files/entries/chat-files').then((m) => m.ChatFilesComponent),
  },
  [ChatSidebarType.ChatInfo]: {
    load: () => import('./info/chat-info.component').then((m) => m.ChatInfoComponent),
  },
  [ChatSidebarType.ChatMembers]: members(ChannelMembersFilter.Members),
  [ChatSidebarType.ChatMembersPending]: members(ChannelMembersFilter.MembershipPending),
  [ChatSidebarType.ChatMembersRequested]: members(ChannelMembersFilter.MembershipRequested),
  [ChatSidebarType.FlaggedMessages]: {
    load: () =>
      import('./bookmarks/chat-flagged-messages.component').then((m) => m.ChatFlaggedMessagesComponent),
  },
  [ChatSidebarType.ChatKeySignature]: {
    load: () => import('./info/chat-key-signature.component').then((m) => m.ChatKeySignatureComponent),
  },
  [ChatSidebarType.WebhooksList]: {
    load: () => import('@channels/entries/webhooks').then((m) => m.ChatWebhooksComponent),
  },
  [ChatSidebarType.CollaboardList]: {
    load: () => import('@channels/entries/whiteboard-links').then((m) => m.ChatCollaboardComponent),
  },
};
