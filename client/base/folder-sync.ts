/** What the file screens and the shell's file sync tell each other. */

export interface SyncFolderCheck {
  /** To the folders that are synced already; null when nothing stands in the way. */
  relation: 'notValidPath' | 'alreadySynced' | 'isTopPath' | 'isSubPath' | null;
  path: string;
  dirName: string;
  /** Kilobytes; null when the folder could not be read. */
  size?: number | null;
  errorMsg?: 'calculateSizeError' | 'notWritable' | null;
  error?: unknown;
}

export interface FolderToSync {
  folderId: number;
  path: string;
  /** "personal" when absent. */
  type?: string;
  typeId: number | null;
}

/** Ties a cloud folder to a local folder of one device. */
export interface SyncPath {
  id: number;
  folderId: number;
  deviceId: string;
  path: string;
  pathExists: boolean;
}

export interface IPCFileUpload {
  name: string;
  filePath: string;
  /** Percent; absent after a fatal error. */
  uploadProgress?: number;
  size: number;
  /** Bytes a second. */
  uploadSpeed: number;
  isUploading: boolean;
  uploadingError: boolean;
  isSyncFile: true;
  done: boolean;
  folderId: number;
}
