export { MessageSelectionService } from '../message-view/actions/message-selection.service';
export { MessageChangesService } from '../message-view/history/message-changes.service';
export { MessageHistory } from '../message-view/history/message-history';
export { ChatScrollerComponent } from '../message-view/list/chat-scroller.component';
