import type { Type } from '@angular/core';
import type { ChatSidebarType } from '@messaging/chats/chat-messages-sidebar.service';

/** A component around an `app-aside`, with an input `chat`. It is created anew for each chat. */
export interface SidebarPanel {
  load: () => Promise<Type<unknown>>;
  /** Its inputs other than `chat`. */
  inputs?: Record<string, unknown>;
}

export const sidebarPanels: Partial<Record<ChatSidebarType, SidebarPanel>> = {};
