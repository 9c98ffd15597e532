import type { IPCFileUpload } from '@base/folder-sync';

/** What the page may ask of an upload that it lists. */
export interface UploadControls {
  pause(): void;
  resume(): void;
  cancel(): void;
}

/** The progress of one upload. */
export class FileUpload {
  /** Percent; absent after a fatal error. */
  uploadProgress?: number = 0;
  done = false;
  /** Bytes a second. */
  uploadSpeed = 0;
  isUploading = true;
  uploadingError = false;
  /** The server's record of the uploaded file. */
  file?: unknown;
  readonly started_at = Date.now();

  constructor(
    readonly name: string,
    readonly filePath: string,
    readonly size: number,
    readonly folderId: number,
    readonly controls: UploadControls,
  ) {}

  setFatalError(): void {
    this.uploadingError = true;
    this.isUploading = false;
    this.uploadProgress = undefined;
    this.uploadSpeed = 0;
  }

  getIPCFileUpload(): IPCFileUpload {
    const { controls: _controls, ...fields } = this;
    const copy = { ...fields, isFinnishing: false, isSyncFile: true as const };
    return copy;
  }
}
