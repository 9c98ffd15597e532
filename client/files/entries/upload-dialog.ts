export { type CaptionEditor, ChatUploadComponent } from '../upload-dialog/chat-upload.component';
