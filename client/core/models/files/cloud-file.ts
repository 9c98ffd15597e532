import type { FileJson, FileKeyJson } from '@base/protocol/files';
import { hexStr2Arr } from '@base/crypto/encodings';
import { BehaviorSubject } from 'rxjs';
import { CloudItem, FosTypeName, type FolderType } from './cloud-item';
import { fileTypeOf } from './file-types';
import { flag, integerOr, integerOrZero, listOf, modelOf, text, type Loose } from '../reading';
import { User } from '../people/user';

export enum FileEncryptionMethod {
  None = 'none',
  /** with a key of its own, under the chat's access key */
  Old = 'aes-256-cbc',
  /** an attachment encrypted between devices */
  Megolm = 'aes-256-ctr',
}

/** A file's key for one chat. */
export class FileKey extends modelOf<FileKeyJson>()({
  fileId: integerOrZero,
  chatId: integerOrZero,
  folderType: ['type', (sent): FolderType | undefined => sent],
  chatKey: text,
  /** the file's key, encrypted */
  key: text,
  iv: text,
}) {}

/** A stored file or a message's attachment. */
export class CloudFile extends CloudItem {
  readonly typeName = FosTypeName.File;
  deleted = false;
  ext = '';
  /** a type of `typeRefs`, else "file" */
  fileType = 'file';
  mime = '';
  md5 = '';
  sizeByte = 0;
  width = 0;
  height = 0;
  owner = new User();
  ownerId: number | null = null;
  folderId: number | null = null;
  virtualFolder = 0;
  folderType?: FolderType;
  /** id of the user, channel or conversation whose storage holds the file */
  typeId: number | null = null;
  status: unknown;
  /** unix seconds */
  uploaded: number | null = null;
  lastDownload = 0;
  timesDownloaded = 0;
  downloadUrl = '';

  hasPreview = false;
  preview = '';
  /** a small picture, encrypted like its file */
  base64preview = '';
  /** an attachment's thumbnail */
  previewFile?: CloudFile;

  encrypted = false;
  encryptionMethod = FileEncryptionMethod.None;
  keys: FileKey[] = [];
  decryptedKey?: CryptoKey;
  iv: Uint8Array<ArrayBuffer> | null = null;
  /** address of an attachment encrypted between devices */
  mxcUri = '';
  /** what the sender says the encrypted content hashes to, in unpadded base64 */
  sha256 = '';

  /** picked here and not yet uploaded */
  nativeFileObject?: File;
  uploadCanceled = false;
  // Private to the instance, so that storing or copying a file takes its data alone.
  #uploadProgress$?: BehaviorSubject<number | null>;

  /** The uploaded fraction, from 0 to 1. */
  get uploadProgress$(): BehaviorSubject<number | null> {
    return (this.#uploadProgress$ ??= new BehaviorSubject<number | null>(null));
  }

  /** From the exact size where it is known: servers round `size` in their own way, and messages have none. */
  override get kilobytes(): number {
    return (this.nativeFileObject?.size ?? this.sizeByte) / 1024 || this.size;
  }

  override deserialize(json: Loose<FileJson>): this {
    super.deserialize(json);
    this.deleted = flag(json.deleted);
    this.ext = text(json.ext);
    this.fileType = fileTypeOf(this.ext) ?? 'file';
    this.mime = text(json.mime);
    this.md5 = text(json.md5);
    this.sizeByte = integerOr(json.size_byte, 0);
    this.width = integerOr(json.dimensions?.width, 0);
    this.height = integerOr(json.dimensions?.height, 0);
    this.owner = new User().deserialize(json.owner);
    this.ownerId = integerOr(json.ownerId || json.owner_id, null);
    this.folderId = integerOr(json.folder_id, null);
    this.virtualFolder = integerOr(json.virtual_folder, 0);
    this.folderType = json.folder_type;
    this.typeId = integerOr(json.type_id, null);
    this.status = json.status;
    this.uploaded = json.uploaded ?? null;
    this.lastDownload = json.last_download ?? 0;
    this.timesDownloaded = integerOr(json.times_downloaded, 0);
    this.base64preview = text(json.base_64);
    this.encrypted = flag(json.encrypted);
    this.keys = listOf(FileKey, json.keys);
    this.iv = json.e2e_iv ? hexStr2Arr(json.e2e_iv) : null;
    this.mxcUri = text(json.mxc_uri);
    return this;
  }
}
