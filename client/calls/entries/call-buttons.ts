export { CallButtonsComponent } from '../call-buttons.component';
