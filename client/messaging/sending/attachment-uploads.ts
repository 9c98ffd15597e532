import type { ByteSource } from '@base/crypto/constants';
import type { ChatTypeEnum } from '@core/models/chats/chat';
import type { CloudFile, FileEncryptionMethod } from '@core/models/files/cloud-file';
import type { Observable } from 'rxjs';

/** One file on its way into a chat's storage. */
export interface AttachmentUpload {
  readonly encAlgorithm: FileEncryptionMethod;
  readonly uploadState: string;
  /** The browser can no longer read the file. */
  readonly isFileLost: boolean;
  /** The stored file, once there is one. */
  readonly uploadedFile?: CloudFile | null;
  readonly $uploadState: Observable<string>;
  /** From 0 to 1. */
  readonly $uploadProgress: Observable<number>;
  /** The stored file, or null after a cancel. An upload in error stays silent until it is resumed. */
  readonly $uploadFinished: Observable<CloudFile | null>;
  resume(): void;
  cancel(): void;
}

/** What sending needs of the file storage. */
export abstract class AttachmentUploads {
  /** null when the files do not fit into the storage. Without type and id, that is the user's own. */
  abstract addFiles(
    files: readonly File[],
    folderId: number,
    folderType: ChatTypeEnum | undefined,
    typeId: number | undefined,
    chatKey: ByteSource | null,
    encryption: FileEncryptionMethod,
    withThumbnail: boolean,
  ): Promise<AttachmentUpload[] | null>;
}
