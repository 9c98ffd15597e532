import { Injectable, inject } from '@angular/core';
import type { CloudFile } from '@core/models/files/cloud-file';
import {
  Breadcrumb,
  CloudFolder,
  FolderSorting,
  type UploadedFilesScope,
} from '@core/models/files/cloud-folder';
import { FolderType } from '@core/models/files/cloud-item';
import { FileFactoryService } from '@core/models/files/file-factory.service';
import { listOf, listOfValues, model, text, type Json } from '@core/models/reading';
import { StorageQuota } from '@core/models/files/storage-quota';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import { json } from '@core/request/form';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { of, tap, type Observable } from 'rxjs';
import { whenOk } from '../steps';
import { success } from '../success';

/** Without a value the user's own storage. */
export interface StorageSpace {
  type?: FolderType;
  typeId?: number | null;
}

export interface Listing {
  search?: string;
  offset?: number;
  limit?: number;
  sorting?: FolderSorting | readonly FolderSorting[] | null;
  /** unix seconds or a date, as is `before` */
  after?: number | Date | null;
  before?: number | Date | null;
}

export interface FolderListing extends StorageSpace, Listing {
  foldersOnly?: boolean;
  fields?: readonly string[] | null;
}

export interface FolderContent {
  files: CloudFile[];
  folder: CloudFolder[];
  /** the user's rights in the folder, as letters */
  permission: string;
  folderId: number;
  typeId: number | null;
  /** files in the server's answer: by these goes the offset of the next page */
  received: number;
}

const folder = (payload: Json) => required(model(CloudFolder, payload.folder));

/** Folders of the file storage. Folder 0 is the top of a space. */
@Injectable({ providedIn: 'root' })
export class CloudFolderService extends BaseApiService {
  private readonly fileFactory = inject(FileFactoryService);
  private readonly shell = inject(ShellBridgeService);

  breadcrumbs(folderId: number, space: StorageSpace = {}): Observable<Breadcrumb[] | ApiError> {
    const fields = { folder_id: folderId, ...this.space(space) };
    return this.call('/folder/getBreadcrumbs', fields, (p) => listOf(Breadcrumb, required(p.breadcrumbs)));
  }

  create(name: string, parentId: number, space: StorageSpace = {}): Observable<CloudFolder | ApiError> {
    const fields = { folder_name: name, parent_id: parentId, ...this.space(space) };
    return this.call('/folder/create', fields, folder);
  }

  delete(folderId: number): Observable<true | ApiError> {
    return this.call('/folder/delete', { folder_id: folderId }, success).pipe(
      tap(() => this.shell.shellBridge?.updateCachedQuota()),
    );
  }

  get(folderId = 0, listing: FolderListing = {}): Observable<FolderContent | ApiError> {
    const { foldersOnly = false, fields = [], search, sorting = FolderSorting.IdDesc } = listing;
    const { type, type_id } = this.space(listing);
    const form = {
      folder_id: folderId,
      type,
      type_id,
      folder_only: foldersOnly ? 'yes' : 'no',
      offset: listing.offset,
      limit: listing.limit,
      search: search || null,
      sorting: json(sorting),
      fields,
      timestamp: listing.after,
      before_timestamp: listing.before,
    };
    return this.call('/folder/get', form, ({ content }) => {
      const files = listOfValues<Json>(required<Json>(content).files);
      return {
        files: files.map((record) => this.fileFactory.create(record)),
        folder: listOf(CloudFolder, content.folder).map((one) => this.withOwnSync(one)),
        permission: text(content.permission),
        folderId,
        typeId: type_id,
        received: files.length,
      };
    });
  }

  info(folderId: number): Observable<CloudFolder | ApiError> {
    const fields = { folder_id: folderId, type_id: this.session.userInfo?.id };
    return this.call('/folder/info', fields, (p) => required(model(CloudFolder, p.content)));
  }

  move(folderId: number, parentId: number): Observable<true | ApiError> {
    return this.call('/folder/move', { folder_id: folderId, parent_id: parentId }, success);
  }

  quota(space: StorageSpace = {}): Observable<StorageQuota | ApiError> {
    const { type, type_id } = this.space(space);
    return this.call('/file/quota', { type, type_id }, (p) => required(model(StorageQuota, p.quota)));
  }

  rename(folderId: number, name: string): Observable<true | ApiError> {
    return this.call('/folder/rename', { folder_id: folderId, name }, success);
  }

  /** Lets this device mirror a folder to a local path. */
  setSync(folderId: number, path: string): Observable<CloudFolder | ApiError> {
    return this.call('/folder/set_sync_status', { folder_id: folderId, path }, folder);
  }

  deleteSync(folderId: number, syncId: number): Observable<CloudFolder | ApiError> {
    return this.call('/folder/delete_sync', { folder_id: folderId, sync_id: syncId }, folder);
  }

  /** What the user has uploaded, whatever the folder. The server lists ids first, then the files in any order. */
  listUploadedFiles(scope: UploadedFilesScope, listing: Listing = {}): Observable<FolderContent | ApiError> {
    const { search = '', offset = 0, limit = 100, sorting = [FolderSorting.IdAsc], after, before } = listing;
    const form = {
      type: scope,
      search,
      offset,
      limit,
      sorting: json(sorting),
      timestamp: after,
      before_timestamp: before,
    };
    return this.call('/folder/list_uploaded_files', form, (p) => listOfValues<Json>(p.files)).pipe(
      whenOk((listed) => this.uploadedFiles(listed.map(({ id }) => Number(id)))),
    );
  }

  private uploadedFiles(ids: number[]): Observable<FolderContent | ApiError> {
    const content = {
      files: [],
      folder: [],
      permission: '',
      folderId: 0,
      typeId: null,
      received: ids.length,
    };
    if (!ids.length) return of(content);
    return this.call('/file/infos', { file_ids: json(ids) }, (p) => {
      const records = new Map(listOfValues<Json>(p.files).map((record) => [Number(record.id), record]));
      const found = ids.map((id) => records.get(id)).filter((record) => record !== undefined);
      return { ...content, files: found.map((record) => this.fileFactory.create(record)) };
    });
  }

  private space({ type = FolderType.Personal, typeId }: StorageSpace) {
    const ownId = type === FolderType.Personal ? this.session.userInfo?.id : null;
    return { type_id: typeId || ownId || null, type };
  }

  /** The server marks a folder that any device mirrors; here only this one counts. */
  private withOwnSync(folder: CloudFolder): CloudFolder {
    folder.isSyncFolder = folder.syncPaths.some(({ deviceId }) => deviceId === this.session.deviceId);
    return folder;
  }
}
