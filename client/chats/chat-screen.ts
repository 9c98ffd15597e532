/** The screen of one chat, which the list of chats does without. */
export const loadChatScreen = () =>
  import('./message-view/chat-messages.component').then((m) => m.ChatMessagesComponent);

/** Fetched ahead, as most people open a chat next, and begin to write before an editor could come. */
export const prepareChatScreen = () =>
  Promise.all([loadChatScreen(), import('./composer/quill')]).catch(() => undefined);
