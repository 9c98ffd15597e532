export { ChatFilesComponent } from '../storage/chat-files.component';
