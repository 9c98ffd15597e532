export { PendingUploadsService } from '../upload-dialog/pending-uploads.service';
