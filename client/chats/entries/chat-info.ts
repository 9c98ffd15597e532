export { ActiveChatInfoComponent } from '../sidebars/info/active-chat-info.component';
