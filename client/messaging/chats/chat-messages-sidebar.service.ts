import { Injectable, computed, inject } from '@angular/core';
import { NavigationEnd, Router } from '@angular/router';
import { currentWindowWidth, isNarrow } from '@core/services/current-window-width';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';
import {
  type ChatSidebarType,
  SetActiveSidebarChatTypeAction,
  selectActiveSidebarType,
} from '@core/store/active-sidebar';
import { Store } from '@ngrx/store';
import { BehaviorSubject, filter } from 'rxjs';
export { ChatSidebarType } from '@core/store/active-sidebar';

/** Only a wide window has room for a panel beside the chat, as the style sheets of the panels say. */
export const liesOverChat = computed(() => isNarrow() || currentWindowWidth() <= 1200);

/**
 * Which panel is open beside the chat. A panel of the frame's right sidebar hides it for as long as that one is open;
 * choosing a panel here closes the frame's. One that lies over the chat closes when the user goes to another chat, and
 * in a narrow window, where it hides the whole chat, also when they go to a message.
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
    if (liesOverChat()) this.activeSidebar = null;
    this.store.select(selectActiveSidebarType).subscribe((type) => {
      this.globalActiveSidebar = type;
      this.publish();
    });
    const router = inject(Router);
    let [page] = router.url.split('?');
    router.events.pipe(filter((event) => event instanceof NavigationEnd)).subscribe(() => {
      const left = page;
      [page] = router.url.split('?');
      if (!this.activeSidebar || !liesOverChat() || (page === left && !isNarrow())) return;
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

  /** Closes a panel that lies over the chat. */
  uncoverChat(): void {
    if (liesOverChat() && this.activeSidebar$.value) this.setSidebar(null);
  }

  private publish(): void {
    this.activeSidebar$.next(this.globalActiveSidebar ? null : this.activeSidebar);
  }
}
