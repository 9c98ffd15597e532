export { ChatListItemComponent } from '../conversations/list/chat-list-item.component';
export { ChatPictureComponent } from '../conversations/list/chat-picture.component';
export { chatLink, chatTitle } from '@messaging/chats/chat-title';
