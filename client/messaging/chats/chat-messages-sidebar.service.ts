import { Injectable, inject } from '@angular/core';
import { NavigationEnd, Router } from '@angular/router';
import { isNarrow } from '@core/services/current-window-width';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';
import { SetActiveSidebarChatTypeAction, selectActiveSidebarType } from '@core/store/active-sidebar';
import { Store } from '@ngrx/store';
import { BehaviorSubject, filter } from 'rxjs';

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

/**
 * Which panel is open beside the chat. A panel of the frame's right sidebar hides it for as long as that one is open;
 * choosing a panel here closes the frame's. In a narrow window it covers the chat, and closes when the user goes elsewhere.
 */
@Injectable({ providedIn: 'root' })
export class ChatMessagesSidebarService {
  private readonly store = inject(Store);

  @persistedField(StorageKey.ActiveChatSidebar) accessor activeSidebar: ChatSidebarType | null = null;
  private globalActiveSidebar: string | null = '';
  /** The panel that shows, or null for none. */
  readonly activeSidebar$ = new BehaviorSubject<ChatSidebarType | null>(null);

  constructor() {
    // Before it is first published.
    if (isNarrow()) this.activeSidebar = null;
    this.store.select(selectActiveSidebarType).subscribe((type) => {
      this.globalActiveSidebar = type;
      this.publish();
    });
    inject(Router)
      .events.pipe(filter((event) => event instanceof NavigationEnd && isNarrow() && !!this.activeSidebar))
      .subscribe(() => {
        this.activeSidebar = null;
        this.publish();
      });
  }

  /** Null closes the panel. */
  setSidebar(type: ChatSidebarType | null): void {
    // Set first, so that closing the frame's panel does not bring back the former one for a moment.
    this.activeSidebar = type;
    this.store.dispatch(new SetActiveSidebarChatTypeAction(null));
    this.publish();
  }

  private publish(): void {
    this.activeSidebar$.next(this.globalActiveSidebar ? null : this.activeSidebar);
  }
}
