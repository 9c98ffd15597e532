/** What lower layers need of this one. Loaded with the dashboard, as the login does without. */
export { ChatService } from './chats/chat.service';
export { MessageFactoryService } from './receiving/message-factory.service';
