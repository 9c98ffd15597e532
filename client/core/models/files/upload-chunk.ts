export const maxParallelUploads = 3;

/** A chunk that failed this often puts its whole upload into the error state. */
export const uploadChunkMaxRetries = 4;

export enum UploadFileStateEnum {
  Waiting = 'waiting',
  Uploading = 'uploading',
  Paused = 'paused',
  Finished = 'finished',
  Error = 'error',
  Canceled = 'canceled',
}

export enum UploadError {
  NotEnoughSpace,
}

/** One piece of an upload that can be resumed. */
export class UploadChunk<Upload> {
  retries = 0;
  readonly size: number;

  constructor(
    readonly upload: Upload,
    readonly data: Blob,
    readonly chunkNumber: number,
  ) {
    this.size = data.size;
  }
}
