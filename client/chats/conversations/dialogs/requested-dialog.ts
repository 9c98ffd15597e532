import { DestroyRef, type InputSignal, type Type, inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import type { Chat } from '@core/models/chats/chat';
import { type Dialog, injectDialogs } from '@kit/modal/dialogs';
import type { ChatDialogRequest } from '@messaging/chats/chat-dialogs.service';
import type { BehaviorSubject } from 'rxjs';

type ChatDialog = Dialog & { readonly chat: InputSignal<Chat> };

/** Opens a dialog about a chat whenever some screen asks for it, for as long as the calling component lives. */
export function hostRequestedDialog(
  requests$: BehaviorSubject<ChatDialogRequest>,
  load: () => Promise<Type<ChatDialog>>,
  otherInputs: object = {},
): void {
  const dialogs = injectDialogs();
  // A request that stayed in the stream would open the dialog again when the page comes back.
  const withdraw = () => requests$.value.visible && requests$.next({ visible: false, chat: null });
  inject(DestroyRef).onDestroy(withdraw);
  requests$.pipe(takeUntilDestroyed()).subscribe(async (request) => {
    dialogs.closeAll();
    if (!request.visible || !request.chat) return;
    await dialogs.open(load, { ...otherInputs, chat: request.chat });
    if (requests$.value === request) withdraw();
  });
}
