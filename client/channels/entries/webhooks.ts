export { ChatWebhooksComponent } from '../webhooks/chat-webhooks.component';
