/*
 * Carries uploads to the server: one request opens a context, then each chunk is posted as a form
 * that names it. The context request uses the base class's general call, while chunks go straight
 * through the HTTP client, with their own time limit and error handling. A chunk request that
 * fails becomes an ApiError value, so the upload can count it and try again.
 */
import { HttpClient } from '@angular/common/http';
import { Injectable, inject } from '@angular/core';
import type { CloudFile } from '@core/models/files/cloud-file';
import { FileFactoryService } from '@core/models/files/file-factory.service';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService, type ServerAnswer } from '@core/request/base-api.service';
import type { FormFields } from '@core/request/form';
import { firstValueFrom, timeout } from 'rxjs';
import type { Chunk, Uploader } from './resumable-file-upload';

const CHUNK_PATH = '/file/upload_chunk';
/** Three chunks at once must get through on a slow uplink. */
const CHUNK_TIMEOUT_MS = 180_000;

@Injectable({ providedIn: 'root' })
export class UploadRequestsService extends BaseApiService implements Uploader {
  private readonly client = inject(HttpClient);
  private readonly fileFactory = inject(FileFactoryService);

  createUploadCtx(fields: FormFields): Promise<string | ApiError> {
    const read = ({ identifier }: { identifier?: string }) => required(identifier || null);
    const log = ['file_access_key', 'preview_image_base64'];
    return firstValueFrom(this.call('/file/create_upload_context', fields, read, { log }));
  }

  /** The stored file after the last chunk, else whether the chunk was accepted. The answer's signature is not checked. */
  async uploadChunk({ upload, chunkNumber, data }: Chunk): Promise<CloudFile | boolean | ApiError> {
    const form = new FormData();
    form.set('client_key', this.session.clientSecret ?? '');
    form.set('device_id', this.session.deviceId);
    // Set by now, as an upload opens its context before it sends a chunk.
    form.set('identifier', upload.uploadCtxIdentifier!);
    // The form counts from 1, the upload from 0.
    form.set('current_chunk_number', String(chunkNumber + 1));
    form.set('current_chunk_size', String(data.size));
    // The server expects exactly these names.
    form.set('-', data, 'tes');
    try {
      const answer$ = this.client.post<ServerAnswer>(this.session.baseUrl + CHUNK_PATH, form);
      // Running out of time also unsubscribes, which aborts the request.
      const { payload, status } = await firstValueFrom(answer$.pipe(timeout(CHUNK_TIMEOUT_MS)));
      if (payload?.file) return this.fileFactory.create(payload.file);
      // A false is passed on as a refusal; an answer with neither file nor boolean becomes an
      // error.
      return typeof payload?.success === 'boolean' ? payload.success : new ApiError().deserialize(status);
    } catch (error) {
      this.handelError(error, CHUNK_PATH);
      return new ApiError();
    }
  }
}
