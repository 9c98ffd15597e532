/*
 * Models the folders of the file storage, the steps of the path to one, and the values by which
 * folder lists are sorted or narrowed. A folder first lets its base class read the fields it
 * shares with files, then reads its own over them. That order matters for the size and for the
 * sync entries, which carry the folder's id.
 */
import type { BreadcrumbJson, FolderJson, FolderSyncJson } from '@base/protocol/files';
import type { SyncPath } from '@base/folder-sync';
import { CloudItem, FosTypeName, type FolderType } from './cloud-item';
import {
  flag,
  integerOr,
  integerOrNone,
  integerOrZero,
  listOfValues,
  modelOf,
  text,
  type Loose,
} from '../reading';

export class CloudFolder extends CloudItem {
  readonly typeName = FosTypeName.Folder;
  /** 0 at the top level */
  parentId = 0;
  type?: FolderType;
  /**
   * Holds the same value as `type`, under the name that `CloudFile` uses, so code can treat files
   * and folders alike.
   */
  folderType?: FolderType;
  /** id of the user, channel or conversation that the folder belongs to */
  typeId = 0;
  /**
   * Null when the record names no creator, whereas `typeId` falls back to 0.
   */
  creator: number | null = null;
  /** unix seconds */
  uploaded: number | null = null;
  isSyncFolder = false;
  syncFolderExists = false;
  syncPaths: SyncPath[] = [];

  override deserialize(json: Loose<FolderJson>): this {
    super.deserialize(json);
    // A folder's record holds its size as an object, not as the number the base class expects, so
    // this line must follow the super call: { kb: 30 } gives 30, and a missing size gives 0.
    this.size = integerOr(json.size?.kb, 0);
    this.parentId = integerOr(json.parent_id, 0);
    this.type = json.type;
    this.folderType = json.type;
    this.typeId = integerOr(json.type_id, 0);
    this.creator = integerOr(json.creator, null);
    // The record calls this `created`; the model shares the name `uploaded` with files.
    this.uploaded = json.created ?? null;
    this.isSyncFolder = flag(json.is_sync_folder);
    this.syncFolderExists = flag(json.sync_folder_exists);
    // Each entry gets this folder's id, which the super call has already set; read earlier, it
    // would still be 0.
    this.syncPaths = listOfValues<Loose<FolderSyncJson>>(json.syncs).map((sync) => ({
      id: integerOr(sync.id, 0),
      folderId: this.id,
      deviceId: text(sync.device_id),
      path: text(sync.path),
      pathExists: flag(sync.path_exists),
    }));
    return this;
  }
}

/** One step of the path to a folder. */
export class Breadcrumb extends modelOf<BreadcrumbJson>()({
  id: integerOrZero,
  name: text,
  /** none at the top level */
  parentId: integerOrNone,
}) {}

export enum FolderSorting {
  IdAsc = 'id_asc',
  IdDesc = 'id_desc',
  NameAsc = 'name_asc',
  NameDesc = 'name_desc',
  TypeAsc = 'type_asc',
  TypeDesc = 'type_desc',
  SizeAsc = 'size_asc',
  SizeDesc = 'size_desc',
  CreatedAsc = 'created_asc',
  CreatedDesc = 'created_desc',
}

/** Which of the user's uploads a list shows. */
export enum UploadedFilesScope {
  Personal = 'personal',
  Chats = 'chats',
}
