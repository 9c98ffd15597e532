export { CollaboardComponent } from '../whiteboard/collaboard.component';
