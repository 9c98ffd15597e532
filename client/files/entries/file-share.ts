export { FileShareComponent } from '../dialogs/file-share.component';
