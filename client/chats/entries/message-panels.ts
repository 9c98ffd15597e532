export { MessageInfoComponent } from '../message-view/panels/message-info.component';
export { MessageReactionsComponent } from '../message-view/panels/message-reactions.component';
export { MessageSeenListComponent } from '../message-view/panels/message-seen-list.component';
