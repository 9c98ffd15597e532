/*
 * Turns a shared stream of booleans into a dialog: true opens it for the current chat, false
 * closes whatever dialogs this host has open.
 */
import { DestroyRef, type Signal, computed, effect, inject, untracked } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { MessageService } from '@api/messages/message.service';
import { type Chat, chatKey } from '@core/models/chats/chat';
import { injectDialogs } from '@kit/modal/dialogs';
import { distinctUntilChanged } from 'rxjs';

/** Shows the chat's locations whenever a screen asks for them, until another chat is opened or the caller is destroyed. */
export function hostLocationsDialog(chat: Signal<Chat | null>): void {
  const dialogs = injectDialogs();
  const requests$ = inject(MessageService).showLiveLocationsModal$;
  const identity = computed(() => chat() && chatKey(chat()!));
  // Reading the key is what ties this effect to the chat; a new chat object with an equal key does
  // not close the dialog.
  effect(() => {
    identity();
    untracked(() => requests$.next(false));
  });
  inject(DestroyRef).onDestroy(() => requests$.next(false));
  requests$.pipe(distinctUntilChanged(), takeUntilDestroyed()).subscribe(async (isWanted) => {
    if (!isWanted) return dialogs.closeAll();
    const shown = chat();
    if (shown)
      await dialogs.open(() => import('./live-location.component').then((m) => m.LiveLocationComponent), {
        chat: shown,
      });
    // Without this reset, distinctUntilChanged would drop the next true as a repeat.
    requests$.next(false);
  });
}
