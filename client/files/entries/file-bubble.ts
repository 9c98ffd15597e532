export { ChatMessageFileComponent } from '../bubble/chat-message-file.component';
export { estimateFileHeight } from '../bubble/file-box';
