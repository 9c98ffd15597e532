import { CloudFile, FileEncryptionMethod } from '@core/models/files/cloud-file';
import type { FolderType } from '@core/models/files/cloud-item';
import { UploadChunk, uploadChunkMaxRetries, UploadFileStateEnum } from '@core/models/files/upload-chunk';
import { ApiError } from '@core/request/api-error';
import type { FormFields } from '@core/request/form';
import { AsyncSubject, BehaviorSubject, Subject } from 'rxjs';

export type Chunk = UploadChunk<ResumableFileUpload>;

/** Where a file goes. */
export interface UploadTarget {
  folderId: number;
  folderType: `${FolderType}`;
  typeId: number;
}

/** The two requests of an upload. Neither rejects. */
export interface Uploader {
  createUploadCtx(fields: FormFields): Promise<string | ApiError>;
  uploadChunk(chunk: Chunk): Promise<CloudFile | boolean | ApiError>;
}

const CONTEXT_EXPIRED = 'upload_context_not_found';

/** One file on its way to the server, chunk after chunk. This class sends it as it is; subclasses encrypt it. */
export class ResumableFileUpload {
  static readonly MAX_CHUNK_SIZE = 5 * 1024 ** 2;

  readonly resumeIdentifier: string = crypto.randomUUID();
  readonly createdAt = Date.now();
  readonly encAlgorithm: FileEncryptionMethod = FileEncryptionMethod.None;
  readonly isSyncFile = false;
  readonly $uploadState = new Subject<UploadFileStateEnum>();
  /** The fraction that the server has accepted. */
  readonly $uploadProgress = new BehaviorSubject(0);
  /** The stored file, or null after a cancel. Late subscribers get it too. */
  readonly $uploadFinished = new AsyncSubject<CloudFile | null>();

  uploadState = UploadFileStateEnum.Waiting;
  /** Accepted bytes, as they were sent. */
  sentBytes = 0;
  /** Bytes per second of the last accepted chunk. */
  uploadSpeed = 0;
  uploadCtxIdentifier: string | null = null;
  /** It failed because no answer came, and not because the server refused it. */
  isCutOff = false;
  /** Browsers no longer read a file that has changed on the disk since it was chosen: no other try can help. */
  isFileLost = false;
  uploadedFile?: CloudFile;

  private currentChunkNumber = 0;
  /**
   * The chunk to send and the one after it. Each is kept until the server accepts it, since a cipher cannot go back to
   * encrypt it again.
   */
  private prepared = new Map<number, Promise<Blob>>();
  private isRunning = false;

  constructor(
    private readonly uploader: Uploader,
    readonly file: File,
    readonly target: UploadTarget,
  ) {}

  get name(): string {
    return this.file.name;
  }

  get ext(): string {
    return extensionOf(this.name);
  }

  get filePath(): string {
    return this.name;
  }

  /** The bytes that will be sent. */
  get size(): number {
    return this.file.size;
  }

  get numberOfChunks(): number {
    return Math.max(1, Math.ceil(this.file.size / ResumableFileUpload.MAX_CHUNK_SIZE));
  }

  get uploadProgress(): number {
    return this.size ? this.sentBytes / this.size : Number(this.currentChunkNumber > 0);
  }

  /** It goes on by itself, or when the user resumes it. */
  get isUnfinished(): boolean {
    const { Waiting, Uploading, Paused, Error: Failed } = UploadFileStateEnum;
    return this.isIn(Waiting, Uploading, Paused) || (this.isIn(Failed) && this.isCutOff);
  }

  /** Called by the queue when the upload's turn has come. */
  startUpload(): void {
    this.uploadState = UploadFileStateEnum.Uploading;
    // After a quick pause and resume, the chunk in flight is still being waited for.
    if (!this.isRunning) void this.run();
    // Last, because the queue reacts by starting the next upload, which must not overtake this one.
    this.$uploadState.next(this.uploadState);
  }

  /** The chunk in flight runs to its end. */
  pause(): void {
    if (this.isIn(UploadFileStateEnum.Waiting, UploadFileStateEnum.Uploading))
      this.setState(UploadFileStateEnum.Paused);
  }

  /** Puts a paused or failed upload back into the queue. */
  resume(): void {
    if (this.isIn(UploadFileStateEnum.Paused, UploadFileStateEnum.Error))
      this.setState(UploadFileStateEnum.Waiting);
  }

  cancel(): void {
    this.setState(UploadFileStateEnum.Canceled);
    this.dropChunks();
    this.$uploadProgress.next(this.uploadProgress);
    this.$uploadProgress.complete();
    this.end(null);
  }

  protected getCreateUploadCtxParams(): FormFields {
    const { folderId, folderType, typeId } = this.target;
    return {
      filename: this.name,
      mime: this.file.type || 'application/octet-stream',
      filesize: this.size,
      num_total_chunks: this.numberOfChunks,
      chunk_size: ResumableFileUpload.MAX_CHUNK_SIZE,
      folder_type: folderType,
      folder_type_id: typeId,
      folder_id: folderId,
    };
  }

  /** What is sent for a slice. Called in order, each call after the previous result. */
  protected async encode(slice: Blob, _isLast: boolean): Promise<Blob> {
    // Read here, as a request would fail over a lost file just as it does without a connection.
    return new Blob([await slice.arrayBuffer()]);
  }

  /** Adds to the stored file what only its sender knows. */
  protected async uploadFinished(file: CloudFile): Promise<CloudFile> {
    return file;
  }

  protected dropChunks(): void {
    this.prepared = new Map();
  }

  private async run(): Promise<void> {
    this.isRunning = true;
    let failures = 0;
    try {
      while (this.isIn(UploadFileStateEnum.Uploading)) {
        if (!this.uploadCtxIdentifier) await this.createContext();
        else if (await this.uploadNextChunk()) failures = 0;
        else if (++failures >= uploadChunkMaxRetries) this.fail();
      }
    } catch (error) {
      console.error('[ERROR] ResumableFileUpload could not read or encrypt the file', error);
      this.isCutOff = false;
      this.isFileLost = await isUnreadable(this.file);
      this.fail();
    }
    this.isRunning = false;
  }

  private async createContext(): Promise<void> {
    const identifier = await this.uploader.createUploadCtx(this.getCreateUploadCtxParams());
    this.isCutOff = identifier instanceof ApiError && identifier.isUnanswered;
    if (identifier instanceof ApiError) this.fail();
    else this.uploadCtxIdentifier = identifier;
  }

  /** False when the chunk was sent and not accepted. */
  private async uploadNextChunk(): Promise<boolean> {
    const number = this.currentChunkNumber;
    const isLast = number === this.numberOfChunks - 1;
    const chunk = new UploadChunk<ResumableFileUpload>(this, await this.prepare(number), number);
    if (!this.isIn(UploadFileStateEnum.Uploading)) return true;
    // A failure to prepare shows when that chunk's turn comes.
    if (!isLast) this.prepare(number + 1).catch(() => undefined);

    const sentAt = performance.now();
    const answer = await this.uploader.uploadChunk(chunk);
    if (this.isIn(UploadFileStateEnum.Canceled)) return true;
    this.isCutOff = answer instanceof ApiError && answer.isUnanswered;
    if (answer instanceof ApiError && answer.shortMessage === CONTEXT_EXPIRED) this.startOver();
    const isAccepted = answer instanceof CloudFile || (answer === true && !isLast);
    if (!isAccepted) return false;

    this.chunkFinished(chunk, performance.now() - sentAt);
    if (answer instanceof CloudFile) void this.finish(answer);
    return true;
  }

  private prepare(number: number): Promise<Blob> {
    const { prepared } = this;
    if (!prepared.has(number)) {
      const { MAX_CHUNK_SIZE } = ResumableFileUpload;
      const slice = this.file.slice(number * MAX_CHUNK_SIZE, (number + 1) * MAX_CHUNK_SIZE);
      const data = this.encode(slice, number === this.numberOfChunks - 1);
      prepared.set(number, data);
      data.catch(() => prepared.delete(number));
    }
    return prepared.get(number)!;
  }

  private chunkFinished({ chunkNumber, size }: Chunk, milliseconds: number): void {
    this.prepared.delete(chunkNumber);
    this.currentChunkNumber++;
    this.sentBytes += size;
    this.uploadSpeed = milliseconds > 0 ? (size / milliseconds) * 1000 : 0;
    this.$uploadProgress.next(this.uploadProgress);
  }

  /** The server has forgotten the chunks. The upload fails, and a resume sends the file from its beginning. */
  private startOver(): void {
    this.dropChunks();
    this.uploadCtxIdentifier = null;
    this.currentChunkNumber = this.sentBytes = 0;
    this.$uploadProgress.next(0);
    this.fail();
  }

  /** The place in the queue is free at once, even if the file still waits for its thumbnail. */
  private async finish(stored: CloudFile): Promise<void> {
    this.setState(UploadFileStateEnum.Finished);
    const file = await this.uploadFinished(stored);
    if (this.isIn(UploadFileStateEnum.Canceled)) return;
    this.uploadedFile = file;
    this.end(file);
  }

  private end(file: CloudFile | null): void {
    this.$uploadFinished.next(file);
    this.$uploadFinished.complete();
  }

  /** An upload that was paused or cancelled meanwhile stays so. */
  private fail(): void {
    if (this.isIn(UploadFileStateEnum.Uploading)) this.setState(UploadFileStateEnum.Error);
  }

  private isIn(...states: UploadFileStateEnum[]): boolean {
    return states.includes(this.uploadState);
  }

  private setState(state: UploadFileStateEnum): void {
    this.uploadState = state;
    this.$uploadState.next(state);
  }
}

const isUnreadable = (file: File): Promise<boolean> =>
  file
    .slice(0, 1)
    .arrayBuffer()
    .then(
      () => false,
      () => true,
    );

export const extensionOf = (name: string): string => /\.([^.]*)$/.exec(name)?.[1] ?? '';
