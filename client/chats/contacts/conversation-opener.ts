/*
 * Gives a component an `open` function and a read-only busy signal. Early typing is collected
 * before the request, then assigned to the conversation or cancelled. It must be called in an
 * injection context.
 */
import { DestroyRef, inject, signal } from '@angular/core';
import { Router } from '@angular/router';
import type { Chat } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import { ChatActionsService } from '@messaging/chats/chat-actions.service';
import { firstValueFrom } from 'rxjs';
import { chatLink } from '@messaging/chats/chat-title';
import { EarlyTypingService } from '../composer/early-typing.service';

/** Opens the conversation with one person, creating it if need be. Whoever has moved on meanwhile is not led there. */
export function injectConversationOpener() {
  const chatActions = inject(ChatActionsService);
  const router = inject(Router);
  const earlyTyping = inject(EarlyTypingService);
  const owner = inject(DestroyRef);
  const isOpening = signal(false);

  /** The conversation, once it is shown. */
  async function open(user: User): Promise<Chat | null> {
    // A second call during the request gets null and sends nothing.
    if (isOpening()) return null;
    // Compared after the request to notice that the user went elsewhere.
    const from = router.url;
    isOpening.set(true);
    earlyTyping.collect();
    const conversation = await firstValueFrom(chatActions.createConversation([user]));
    isOpening.set(false);
    if (!conversation || owner.destroyed || router.url !== from) {
      // Typing that already has a chat by now is left alone.
      if (!earlyTyping.chat()) earlyTyping.cancel();
      return null;
    }
    earlyTyping.assign(conversation);
    // A refused navigation also yields null.
    return (await router.navigate(chatLink(conversation))) ? conversation : null;
  }

  return { open, isOpening: isOpening.asReadonly() };
}
