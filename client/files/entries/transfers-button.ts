export { TransfersButtonComponent } from '../transfer-panel/transfers-button.component';
