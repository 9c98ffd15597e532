import { Injectable, inject } from '@angular/core';
import { Chat } from '@core/models/chats/chat';
import { CloudFile } from '@core/models/files/cloud-file';
import type { FolderType } from '@core/models/files/cloud-item';
import { FileFactoryService } from '@core/models/files/file-factory.service';
import { listOf, listOfValues, model, type Json } from '@core/models/reading';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import { json } from '@core/request/form';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { tap, type Observable } from 'rxjs';
import { done, holds, success } from '../success';

/** The chats in which a file was shared. */
export interface FileShares {
  channels: Chat[];
  conversations: Chat[];
}

/** Files of the file storage. */
@Injectable({ providedIn: 'root' })
export class CloudFileService extends BaseApiService {
  private readonly fileFactory = inject(FileFactoryService);
  private readonly shell = inject(ShellBridgeService);

  delete(ids: number | readonly number[]): Observable<true | ApiError> {
    return this.call('/file/delete', { file_ids: json([ids].flat()) }, success).pipe(
      tap(() => this.shell.shellBridge?.updateCachedQuota()),
    );
  }

  /** null: there is no such file. */
  info(fileId: number): Observable<CloudFile | null | ApiError> {
    const read = (p: Json) => (p.file ? this.fileFactory.create(p.file) : null);
    return this.call('/file/info', { file_id: fileId }, read);
  }

  infos(ids: readonly number[], fields?: readonly string[]): Observable<CloudFile[] | ApiError> {
    const form = { file_ids: json(ids), fields: fields ? json(fields) : '' };
    return this.call('/file/infos', form, (p) =>
      listOfValues<Json>(required(p.files)).map((record) => this.fileFactory.create(record)),
    );
  }

  move(fileId: number, parentId: number): Observable<true | ApiError> {
    return this.call('/file/move', { file_id: fileId, parent_id: parentId }, success);
  }

  /** The name includes the extension. */
  rename(fileId: number, name: string): Observable<true | ApiError> {
    return this.call('/file/rename', { file_id: fileId, name }, done, { emptyPayload: true });
  }

  copy(fileId: number, folderId: number, type: FolderType, typeId: number): Observable<true | ApiError> {
    const fields = { file_id: fileId, folder_id: folderId, type, type_id: typeId };
    return this.call('/file/copy', fields, (p) => holds(p.file));
  }

  sharedIn(fileId: number): Observable<FileShares | ApiError> {
    return this.call('/file/shares', { file_id: fileId }, ({ shares }) => ({
      channels: listOf(Chat, shares?.channels),
      conversations: listOf(Chat, shares?.conversations),
    }));
  }

  storePreviewImage(fileId: number, content: string): Observable<CloudFile | ApiError> {
    const read = (p: Json) => required(model(CloudFile, p.file));
    return this.call('/file/storePreviewImage', { file_id: fileId, content }, read);
  }
}
