import { Injectable, inject } from '@angular/core';
import type { ChatReference } from '@core/models/chats/chat';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { WindowFocusService } from '@core/services/window-focus.service';
import { type Observable, filter, merge } from 'rxjs';

/** The open chat, as far as the user can see it. */
export interface ChatView {
  readonly chat: ChatReference;
  /** Its messages are on the screen, or would be if there were any. */
  readonly isOnScreen: boolean;
  /** How many messages are unread there; null while its list may lack some of them. */
  readonly unread: number | null;
}

/** Knows what the user has before their eyes. What counts as read, and what is announced, follows from that alone. */
@Injectable({ providedIn: 'root' })
export class ReadingPlaceService {
  private readonly window = inject(WindowFocusService);
  private readonly readsOnSight = inject(DeveloperToolsService).isFlagEnabled(DeveloperFlags.ReadOnVisible);

  private readonly views = new Set<ChatView>();
  /** The user turns to the window: browsers tell of focus and sight in either order. */
  readonly looks$: Observable<unknown> = merge(
    this.window.hasWindowFocus$,
    this.window.isWindowVisible$,
  ).pipe(filter(() => this.isLookedAt()));

  /** Yields the function that takes the view away again. */
  add(view: ChatView): () => void {
    this.views.add(view);
    return () => this.views.delete(view);
  }

  isLookedAt(): boolean {
    return this.window.isWindowVisible$.value && (this.readsOnSight || this.window.hasWindowFocus);
  }

  isReading(chat: ChatReference): boolean {
    return this.isLookedAt() && !!this.find(chat)?.isOnScreen;
  }

  /** The count of the chat's open list, which is newer than what the server or an event says. null without one. */
  unreadIn(chat: ChatReference): number | null {
    return this.find(chat)?.unread ?? null;
  }

  private find({ id, type }: ChatReference): ChatView | undefined {
    return [...this.views].find(({ chat }) => chat.id === id && chat.type === type);
  }
}
