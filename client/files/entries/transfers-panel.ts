export { TransfersPanelComponent } from '../transfer-panel/transfers-panel.component';
