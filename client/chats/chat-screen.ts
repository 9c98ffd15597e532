import type { EnvironmentInjector } from '@angular/core';
import { idleMoment } from '@base/when-idle';
import type { Rehearsal } from './message-view/rehearsal';

/** The screen of one chat, which the list of chats does without. */
export const loadChatScreen = () =>
  import('./message-view/chat-messages.component').then((m) => m.ChatMessagesComponent);

/** The dialogs that lead to a chat which the list lacks. */
export const loadFindDialogs = () =>
  import('./conversations/dialogs/find-chat-dialogs.component').then((m) => m.FindChatDialogsComponent);

/** Parts with a field in which people type at once. */
const partsWithField: readonly (() => Promise<unknown>)[] = [
  loadFindDialogs,
  () => import('./search/global-search.component'),
  () => import('./sidebars/members/chat-members.component'),
  () => import('@widgets/emoji/emoji-picker.component'),
  () => import('./message-view/actions/msg-share.component'),
  () => import('./message-view/upload/upload-dialog.component'),
  () => import('@files/entries/chat-files'),
  () => import('@files/entries/file-share'),
  () => import('@channels/entries/invitation'),
];

/** Once is enough for all visits; a rehearsal that a click has ended goes on at the next one. */
let leftToRehearse: Rehearsal | undefined;

/**
 * Fetches the chat's screen ahead, as most people open a chat next and write at once. Then rehearses it in short tasks
 * while no chat is open. What opens within it is fetched last.
 */
export async function prepareChatScreen(
  injector: EnvironmentInjector,
  isAwaited: () => boolean,
): Promise<void> {
  const modules = [loadChatScreen(), import('./composer/quill'), import('./message-view/rehearsal')] as const;
  const loaded = await Promise.all(modules).catch(() => null);
  const steps = (leftToRehearse ??= loaded?.[2].rehearsal()) ?? [];
  while (steps.length) {
    await idleMoment();
    if (!isAwaited()) break;
    steps.shift()?.(injector);
  }
  for (const load of partsWithField) {
    await idleMoment();
    await load().catch(() => undefined);
  }
}
