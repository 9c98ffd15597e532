/*
 * Creates, reads, switches off and deletes public links through the server's /share calls. A
 * method sends the file id and the folder id side by side, or just the one it takes. Apart from
 * deletion, the calls read a share out of the answer and pass on the log setting for the link's
 * address.
 */
import { Injectable } from '@angular/core';
import { model, type Json } from '@core/models/reading';
import { ShareLink, type ShareLinkInfo } from '@core/models/files/share-link';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService, RetryStrategy } from '@core/request/base-api.service';
import { of, type Observable } from 'rxjs';
import { whenOk } from '../steps';
import { success } from '../success';

/** What a link leads to: one of the two is given. */
type Id = number | null;

/** Whoever knows a link's address may open it. */
const unlogged = { log: ['url'] };

/**
 * An answer without a share ends in an ApiError. An empty share passes, as a link without an id.
 */
const share = (payload: Json) => required(model(ShareLink, payload.share));

/** Public links to a file or a folder. */
@Injectable({ providedIn: 'root' })
export class ShareService extends BaseApiService {
  /** Refused with "no_permission" for a user who may not share. */
  create(fileId: Id, folderId: Id, password?: string): Observable<ShareLink | ApiError> {
    // An empty password counts as none.
    const fields = { file_id: fileId, folder_id: folderId, password: password || null };
    return this.call('/share/create', fields, share, {
      ...unlogged,
      retry: RetryStrategy.ErrorMessageWithManualRetry,
    });
  }

  delete(fileId: Id, folderId: Id): Observable<true | ApiError> {
    return this.call('/share/delete', { file_id: fileId, folder_id: folderId }, success);
  }

  /** null: there is no link. */
  get(fileId: Id, folderId: Id): Observable<ShareLink | null | ApiError> {
    // Looks at the id before reading, so a missing share and an empty one both give null instead
    // of an error.
    const read = (p: Json) => (p.share?.id ? share(p) : null);
    return this.call('/share/get', { file_id: fileId, folder_id: folderId }, read, unlogged);
  }

  /**
   * Reads with share instead of going through get, so an empty share arrives as a link without an
   * id and leads to create. A link made this way has no password.
   */
  getOrCreate(fileId: Id, folderId: Id): Observable<ShareLink | ApiError> {
    return this.call('/share/get', { file_id: fileId, folder_id: folderId }, share, unlogged).pipe(
      whenOk((link) => (link.id ? of(link) : this.create(fileId, folderId))),
    );
  }

  reactivate(fileId: Id, folderId: Id): Observable<ShareLink | ApiError> {
    return this.call('/share/reactivate', { file_id: fileId, folder_id: folderId }, share, unlogged);
  }

  /** Switches a link off without deleting it. */
  revoke(fileId: Id, folderId: Id): Observable<ShareLink | ApiError> {
    return this.call('/share/revoke', { file_id: fileId, folder_id: folderId }, share, unlogged);
  }

  getShareLinkFileDetails(fileId: number): Observable<ShareLinkInfo | ApiError> {
    return this.details({ file_id: fileId });
  }

  getShareLinkFolderDetails(folderId: number): Observable<ShareLinkInfo | ApiError> {
    return this.details({ folder_id: folderId });
  }

  private details(of: Record<string, number>): Observable<ShareLinkInfo | ApiError> {
    return this.call('/share/get', of, (p) => ({ share: share(p) }), {
      ...unlogged,
      retry: RetryStrategy.RetryOnly,
    });
  }
}
