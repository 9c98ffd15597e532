import { Injectable, inject } from '@angular/core';
import { Router } from '@angular/router';
import { WindowFocusService } from '@core/services/window-focus.service';
import { type ChatReference, ChatService } from './chat.service';

/** Knows whether the user is looking at a chat's messages. */
@Injectable({ providedIn: 'root' })
export class ReadingPlaceService {
  private readonly chats = inject(ChatService);
  private readonly window = inject(WindowFocusService);
  private readonly router = inject(Router);

  /** The chat stays active while the user is in another part of the client, so the route counts too. */
  isReading(chat: ChatReference): boolean {
    return (
      this.chats.isActiveChat(chat) &&
      !this.chats.activeGlobalSearch$.value &&
      this.window.hasWindowFocus &&
      this.window.isWindowVisible$.value &&
      this.router.url.includes('/chats/messages/')
    );
  }
}
