export { ChatCollaboardComponent } from '../whiteboard/chat-collaboard.component';
