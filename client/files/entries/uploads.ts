export type { ResumableFileUpload } from '../upload/resumable-file-upload';
export { ResumableFileUploadService } from '../upload/resumable-file-upload.service';
