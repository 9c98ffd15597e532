export { type Dimensions, DownloadService, type FileSource } from '../download/download.service';
export { type DownloadEntry, DownloadStatusEnum } from '../download/save-list';
export type { ZipSource } from '../download/zip-archive';
