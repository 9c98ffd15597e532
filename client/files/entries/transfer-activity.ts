export { TransferActivityService } from '../transfer-panel/transfer-activity.service';
