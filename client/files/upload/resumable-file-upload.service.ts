import { Injectable, inject } from '@angular/core';
import type { ByteSource } from '@base/crypto/constants';
import { FileEncryptionMethod } from '@core/models/files/cloud-file';
import { FolderType } from '@core/models/files/cloud-item';
import { maxParallelUploads, UploadError, UploadFileStateEnum } from '@core/models/files/upload-chunk';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompany } from '@core/store/companies';
import { selectQuota } from '@core/store/quota';
import { Store } from '@ngrx/store';
import { BehaviorSubject, fromEvent, merge, skip, Subject } from 'rxjs';
import { TransferActivityService } from '../transfer-panel/transfer-activity.service';
import { MegolmEncryptedFileUpload, OldEncryptedFileUpload } from './encrypted-file-uploads';
import { ResumableFileUpload, type UploadTarget } from './resumable-file-upload';
import { UploadRequestsService } from './upload-requests.service';

/** The one queue for everything that goes into the file storage. It lives in memory: a reload loses it. */
@Injectable({ providedIn: 'root' })
export class ResumableFileUploadService {
  private readonly session = inject(TolvarinService);
  private readonly shell = inject(ShellBridgeService);
  private readonly requests = inject(UploadRequestsService);
  private readonly store = inject(Store);
  private readonly company = this.store.selectSignal(selectActiveCompany);
  private readonly quota = this.store.selectSignal(selectQuota);

  /** All uploads that were not cancelled, newest first. Emits on every change of an upload's state or progress. */
  readonly $uploadList = new BehaviorSubject<ResumableFileUpload[]>([]);
  /** The fraction of all listed uploads; 0 without any. */
  readonly $totalProgressSubject = new BehaviorSubject(0);
  readonly $error = new Subject<UploadError>();

  private readonly uploads = new Map<string, ResumableFileUpload>();
  /** First in, first out. */
  private readonly waiting = new Set<ResumableFileUpload>();
  private readonly uploading = new Set<ResumableFileUpload>();
  /** Nothing starts until the user resumes or adds an upload. */
  private isHeld = false;

  constructor() {
    const { isUploading, hasUnfinishedUploads, hasOpenUploads } = inject(TransferActivityService);
    this.$uploadList.subscribe((uploads) => {
      isUploading.set(this.uploading.size > 0);
      hasUnfinishedUploads.set(uploads.some(({ isUnfinished }) => isUnfinished));
      hasOpenUploads.set(uploads.some(({ uploadState }) => uploadState !== UploadFileStateEnum.Finished));
    });
    // The socket outlives a short loss of the network, and requests do not.
    merge(inject(SocketConnectionService).reconnect$, fromEvent(window, 'online')).subscribe(() => {
      const { Error: Failed } = UploadFileStateEnum;
      const cutOff = this.list.filter(({ uploadState, isCutOff }) => uploadState === Failed && isCutOff);
      for (const upload of cutOff.reverse()) upload.resume();
    });
  }

  get list(): ResumableFileUpload[] {
    return this.$uploadList.value;
  }

  /**
   * One upload for each file, in their order; null when they do not fit into the quota. `chatKey` is for the old scheme
   * only, `withThumbnail` for group-session files only.
   */
  async addFiles(
    files: readonly File[],
    folderId: number,
    folderType: `${FolderType}` = FolderType.Personal,
    typeId = this.session.userInfo!.id,
    chatKey: ByteSource | null = null,
    encryption = FileEncryptionMethod.None,
    withThumbnail = true,
  ): Promise<ResumableFileUpload[] | null> {
    // What is on its way needs room as well.
    const coming = [...files, ...this.waiting, ...this.uploading];
    const kilobytes = coming.reduce((sum, { size }) => sum + size, 0) / 1024;
    if (kilobytes > (this.quota()?.freeSize ?? Infinity)) {
      this.$error.next(UploadError.NotEnoughSpace);
      return null;
    }
    const target = { folderId, folderType, typeId };
    const uploads: ResumableFileUpload[] = [];
    // One after the other: a hundred photos decoded at once for their thumbnails would take gigabytes.
    for (const file of files)
      uploads.push(await this.createResumableFileUpload(file, target, chatKey, encryption, withThumbnail));

    const thumbnails = uploads.flatMap(
      (upload) => (upload instanceof MegolmEncryptedFileUpload && upload.thumbnailUpload) || [],
    );
    for (const upload of [...thumbnails, ...uploads]) this.addToQueue(upload);
    this.isHeld = false;
    this.startWaiting();
    this.updateList();
    return uploads;
  }

  getUpload(resumeIdentifier: string): ResumableFileUpload | undefined {
    return this.uploads.get(resumeIdentifier);
  }

  pauseUpload(resumeIdentifier: string): void {
    this.getUpload(resumeIdentifier)?.pause();
  }

  resumeUpload(resumeIdentifier: string): void {
    this.isHeld = false;
    this.getUpload(resumeIdentifier)?.resume();
    this.startWaiting();
  }

  /** A finished upload only leaves the list: its file stays stored. */
  cancelUpload(resumeIdentifier: string): void {
    this.getUpload(resumeIdentifier)?.cancel();
  }

  /** Pauses what is running, without letting the waiting uploads take its place. */
  pauseAll(): void {
    this.isHeld = true;
    for (const upload of [...this.uploading]) upload.pause();
  }

  cancelAll(): void {
    this.isHeld = true;
    for (const upload of [...this.uploads.values()]) upload.cancel();
  }

  private async createResumableFileUpload(
    file: File,
    target: UploadTarget,
    chatKey: ByteSource | null,
    encryption: FileEncryptionMethod,
    withThumbnail: boolean,
  ): Promise<ResumableFileUpload> {
    const { None, Old, Megolm } = FileEncryptionMethod;
    const mayBePlain =
      !chatKey || !this.company()?.encryptsFiles || target.folderType === FolderType.Personal;
    if (encryption === None && mayBePlain) return new ResumableFileUpload(this.requests, file, target);
    if (encryption === Old && chatKey)
      return OldEncryptedFileUpload.create(this.requests, file, target, chatKey);
    if (encryption === Megolm && !chatKey)
      return MegolmEncryptedFileUpload.create(this.requests, file, target, withThumbnail);
    throw new Error(
      '[ERROR] ResumableFileUploadService.createResumableFileUpload weeell I dont know how we got here...',
    );
  }

  private addToQueue(upload: ResumableFileUpload): void {
    this.uploads.set(upload.resumeIdentifier, upload);
    this.waiting.add(upload);
    upload.$uploadState.subscribe(() => this.stateChanged(upload));
    upload.$uploadProgress.pipe(skip(1)).subscribe(() => this.updateList());
  }

  /** The queue follows its uploads, so it does not matter who pauses or resumes one. */
  private stateChanged(upload: ResumableFileUpload): void {
    this.waiting.delete(upload);
    this.uploading.delete(upload);
    switch (upload.uploadState) {
      case UploadFileStateEnum.Waiting:
        this.waiting.add(upload);
        this.isHeld = false;
        break;
      case UploadFileStateEnum.Uploading:
        this.uploading.add(upload);
        break;
      case UploadFileStateEnum.Finished:
        this.shell.shellBridge?.updateCachedQuota();
        break;
      case UploadFileStateEnum.Canceled:
        this.uploads.delete(upload.resumeIdentifier);
    }
    this.startWaiting();
    this.updateList();
  }

  /** Starting an upload changes its state, which starts the next. */
  private startWaiting(): void {
    const [next] = this.waiting;
    if (next && !this.isHeld && this.uploading.size < maxParallelUploads) next.startUpload();
  }

  private updateList(): void {
    const list = [...this.uploads.values()];
    list.sort((a, b) => b.createdAt - a.createdAt || a.name.localeCompare(b.name));
    const sum = (bytesOf: (upload: ResumableFileUpload) => number) =>
      list.reduce((total, upload) => total + bytesOf(upload), 1);
    this.$uploadList.next(list);
    // With one byte added on both sides, uploads that have just begun count as running.
    this.$totalProgressSubject.next(
      list.length && sum(({ sentBytes }) => sentBytes) / sum(({ size }) => size),
    );
  }
}
