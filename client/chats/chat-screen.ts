/** The screen of one chat, which the list of chats does without. */
export const loadChatScreen = () =>
  import('./message-view/chat-messages.component').then((m) => m.ChatMessagesComponent);
