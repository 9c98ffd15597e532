export { ChatCloudComponent } from '../storage/chat-cloud.component';
