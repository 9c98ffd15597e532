import type { EnvironmentInjector } from '@angular/core';
import { whenIdle } from '@base/when-idle';

/** The screen of one chat, which the list of chats does without. */
export const loadChatScreen = () =>
  import('./message-view/chat-messages.component').then((m) => m.ChatMessagesComponent);

/**
 * Fetched ahead, as most people open a chat next, and begin to write before an editor could come. Then it is rehearsed
 * in short tasks for as long as no chat is open.
 */
export async function prepareChatScreen(
  injector: EnvironmentInjector,
  isAwaited: () => boolean,
): Promise<void> {
  const modules = [loadChatScreen(), import('./composer/quill'), import('./message-view/rehearsal')] as const;
  const loaded = await Promise.all(modules).catch(() => null);
  for (const step of loaded?.[2].rehearsal ?? []) {
    await new Promise<void>(whenIdle);
    if (!isAwaited()) return;
    step(injector);
  }
}
