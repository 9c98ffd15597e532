/** What lower rooms need of this one. Loaded with the dashboard, as the login does without. */
export { ChatService } from './chat.service';
export { MessageFactoryService } from './message-factory.service';
