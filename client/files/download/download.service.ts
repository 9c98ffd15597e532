/*
 * Turns the record of a stored file into plain bytes and passes them to a saved file, an object
 * URL, a raw stream or a ZIP. These paths share two steps: `createDownload` finds the key and
 * builds a job, then `open` takes the content from the cache or requests it and lets the job
 * decrypt and check it. Saves run inside two lists whose running counts go to the transfer panel's
 * service. Encrypted transfers in the desktop shell also report to `activeDownloads`, from which
 * `$progress` is computed.
 */
import { Injectable, inject } from '@angular/core';
import { saveAsFile } from '@base/save-file';
import { DialogMessageKind } from '@core/dialogs/dialog-message';
import { GlobalErrorKey } from '@core/dialogs/global-error-key';
import { throwMissingCode } from '@core/dialogs/missing-code';
import { type ComponentLog, LOG } from '@core/logging/log';
import type { Chat } from '@core/models/chats/chat';
import { type CloudFile, FileKey } from '@core/models/files/cloud-file';
import { FileTypeEnum } from '@core/models/files/file-types';
import { listOf } from '@core/models/reading';
import { type ApiError, required } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import { NotSaved, SavedFilesService } from '@core/services/saved-files.service';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { EncryptionService } from '@crypto/encryption.service';
import { TranslateService } from '@ngx-translate/core';
import { type Observable, Subject } from 'rxjs';
import { FileCipher } from '../cipher/file-cipher';
import { TransferActivityService } from '../transfer-panel/transfer-activity.service';
import {
  ChecksumMismatch,
  DownloadJob,
  type DownloadProgress,
  encryptedContentKey,
  type ProgressObserver,
} from './download-job';
import { FileCache } from './file-cache';
import { type Lease, ObjectUrlStore } from './object-url-store';
import { SaveList } from './save-list';
import { StreamSaver } from './stream-saver';
import { abortable, type ByteStream, observeStream, readAsBlob } from './streams';
import type { ZipSource } from './zip-archive';

const GIB = 1024 ** 3;
/**
 * Three minutes for the server to begin its answer. Reading the body is not limited by it.
 */
const ANSWER_TIMEOUT_MS = 180_000;

export interface Dimensions {
  width: number;
  height: number;
}

/** A file's plain content for display. `dimensions` is set for an image whose record has none. */
export type FileSource = Lease & { dimensions: Dimensions | null };

/** Fetches stored files, decrypts them as they stream in, and saves or shows them. */
@Injectable({ providedIn: 'root' })
export class DownloadService extends BaseApiService {
  private readonly encryption = inject(EncryptionService);
  private readonly shell = inject(ShellBridgeService);
  private readonly translate = inject(TranslateService);
  private readonly cache = inject(FileCache);
  private readonly saver = inject(StreamSaver);
  private readonly addresses = inject(ObjectUrlStore);
  private readonly savedFiles = inject(SavedFilesService);

  private readonly singleSaves = new SaveList();
  private readonly zipSaves = new SaveList();
  /**
   * Keyed by download address, so two transfers from the same address share one record and the
   * latest report counts.
   */
  private readonly activeDownloads = new Map<string, DownloadProgress>();

  readonly MAX_ZIP_FILE_SIZE = 4 * GIB;
  readonly singleFileDownload = this.singleSaves.entries;
  readonly zipDownloads = this.zipSaves.entries;
  readonly activeSingleFileDownloads = this.singleSaves.running$;
  readonly activeZipDownloads = this.zipSaves.running$;
  /** The fraction of all running encrypted transfers, inside the desktop shell; 0 when there are none. */
  readonly $progress = new Subject<number>();

  /**
   * These subscriptions are not ended, which fits a root service that lives as long as the
   * application.
   */
  constructor() {
    super();
    const activity = inject(TransferActivityService);
    this.activeSingleFileDownloads.subscribe(activity.singleFileDownloads.set);
    this.activeZipDownloads.subscribe(activity.zipDownloads.set);
    this.$progress.subscribe(activity.downloadProgress.set);
  }

  /** Resolves once the save has started. The user is told if it fails. */
  async saveFile(file: CloudFile, chat?: Chat | null): Promise<void> {
    // The key is looked up before the list gets an entry, so a file without one leads to a dialog
    // and not to a failed save in the list.
    const job = await this.createDownload(file, chat);
    if (!job)
      return this.globalDialogMessageService.showError(
        GlobalErrorKey.FileCryptoCouldNotEncryptFileKeyForChat,
      );
    // Not awaited, which is why the method resolves while the save still runs; the `catch` at the
    // end is then the one place that hears of a failure. The random key lets the same file be
    // saved several times at once.
    this.singleSaves
      .run(crypto.randomUUID(), file, async ({ signal, report }) => {
        // Counts the plain bytes on their way to the disk, so content from the cache shows
        // progress too. Chunks of 100 and 50 bytes report 100 and then 150.
        let written = 0;
        const stream = observeStream(await this.open(job, signal), {
          chunk: ({ length }) => report((written += length), file.sizeByte),
        });
        return this.saver.save(stream, file.name, file.sizeByte, signal);
      })
      .catch((error: unknown) => this.reportFailedSave(file.name, error));
  }

  /** Null for an encrypted file without a usable key. Aborting the signal also releases the address. */
  async safeUrlForFileInChat(
    file: CloudFile,
    chat?: Chat | null,
    progress?: ProgressObserver | null,
    signal?: AbortSignal,
  ): Promise<FileSource | null> {
    const job = await this.createDownload(file, chat, progress);
    if (!job) return null;
    // `load` takes its own stop signal and not the caller's, because the store can share one load
    // between several callers. The type loses its parameters: `text/plain; charset=utf-8` becomes
    // `text/plain`.
    const load = async (stop: AbortSignal) => readAsBlob(await this.open(job, stop), file.mime.split(';')[0]);
    const lease = await this.addresses.lease(job.contentKey, load, signal);
    // A missing height and a height of 0 both count as unmeasured. The picture is then decoded
    // once to find its size, and a picture that cannot be decoded still gets its lease, with
    // `dimensions` null.
    const isUnmeasured = file.fileType === FileTypeEnum.Image && !file.height;
    return { ...lease, dimensions: isUnmeasured ? await this.getDimensions(lease.blob) : null };
  }

  /** The plain content. Uses the cache but adds nothing to it. */
  async getFileStream(file: CloudFile, chat?: Chat | null, signal?: AbortSignal): Promise<ByteStream> {
    const job = await this.createDownload(file, chat);
    if (!job) throw new Error(`The key of file ${file.id} is not available.`);
    // Without a signal from the caller the job's own one is passed, and then only the answer
    // timeout can abort the transfer.
    return this.open(job, signal ?? job.abortController.signal, false);
  }

  /** Saves the files as one ZIP. Resolves when it is written, has failed or was cancelled. */
  saveMultipleFiles(files: readonly CloudFile[], chat?: Chat | null): Promise<void> {
    const now = new Date();
    const sources = files.map((file): ZipSource => ({
      name: file.name,
      sizeInBytes: file.sizeByte,
      dateModified: file.uploaded ? new Date(file.uploaded * 1000) : now,
      // Runs when the archive asks for this member, so no key is looked up and no request is sent
      // before that.
      getStream: (signal) => this.getFileStream(file, chat, signal),
    }));
    const baseName = `Tolvarin_Archive_${now.toLocaleString()}${now.getMilliseconds()}`;
    return this.saveMultipleFileStreams(sources, baseName);
  }

  /** With `softFail` the ZIP goes on after a source that fails, and the user is told which ones did. */
  async saveMultipleFileStreams(
    items: readonly ZipSource[],
    baseName: string,
    softFail = false,
  ): Promise<void> {
    const total = items.reduce((sum, { sizeInBytes }) => sum + sizeInBytes, 0);
    // The sum of the recorded sizes decides, before an entry is made or a request sent. A total of
    // exactly 4 GiB is already refused, and the message rounds to one decimal: 4.26 becomes
    // `4.3GiB`.
    if (total >= this.MAX_ZIP_FILE_SIZE) {
      const fileSize = `${Math.round((total / GIB) * 10) / 10}GiB`;
      return this.globalDialogMessageService.showError(GlobalErrorKey.ZipFileTooBig, { fileSize });
    }
    // Path separators and colons, which dates bring along, become hyphens: `1/2 10:30` gives `1-2
    // 10-30.zip`.
    const name = `${baseName.replace(/[:/\\]/g, '-')}.zip`;
    // A second archive of the same name gets a longer key, so that it does not replace the first
    // one's entry. The file name stays as it is.
    const key = this.zipDownloads.has(name) ? `${name} ${crypto.randomUUID()}` : name;
    const incomplete: string[] = [];
    try {
      const isDone = await this.zipSaves.run(key, { name, ext: 'zip' }, async (controls) => {
        // Loaded on first use and inside the run, so that a failure to load the code ends in the
        // same `catch` as a failed save.
        const { zipStream } = await import('./zip-archive').catch(throwMissingCode);
        // Without the callback a failing member makes the whole stream fail; with it the member's
        // name is collected and the archive goes on.
        const stream = zipStream(items, controls, softFail ? (member) => incomplete.push(member) : undefined);
        return this.saver.save(stream, name, total, controls.signal);
      });
      if (isDone && incomplete.length) this.reportIncomplete(incomplete);
    } catch (error) {
      this.reportFailedSave(name, error);
    }
  }

  saveBlobDataAsFile(name: string, blob: Blob): void {
    saveAsFile(blob, name);
  }

  /** False outside the desktop shell, which fetches and opens the file itself. */
  saveAndOpenUnencryptedFile(file: CloudFile, open = false): boolean {
    const { clientSecret = '', deviceId } = this.session;
    const { shellBridge } = this.shell;
    if (shellBridge)
      this.savedFiles.fetch(file.name, file.downloadUrl, () =>
        shellBridge.saveFile(file.name, file.downloadUrl, open, clientSecret, deviceId),
      );
    // True tells the caller that the shell has been asked, not that the file has been written.
    return !!shellBridge;
  }

  keysForFile(file: CloudFile): Observable<FileKey[] | ApiError> {
    return this.call('/file/keys', { file_id: file.id }, ({ keys }) => listOf(FileKey, required(keys)));
  }

  @LOG('DownloadService')
  async getLog(): Promise<ComponentLog> {
    // Gives counts and a flag, without the names or addresses of files.
    return {
      activeDownloads: this.activeDownloads.size,
      zipDownloads: this.zipDownloads.size,
      streamSaver: { isStreaming: this.saver.isStreaming },
    };
  }

  /**
   * Builds the job for one transfer without starting it. Null means that the file is encrypted and
   * its key cannot be had, which each caller handles in its own way: a dialog, null or an error.
   */
  private async createDownload(
    file: CloudFile,
    chat?: Chat | null,
    progress?: ProgressObserver | null,
  ): Promise<DownloadJob | null> {
    const observers = progress ? [progress] : [];
    // Placed first, so the shared progress is up to date before the caller's observer runs.
    if (this.shell.isShellApp) observers.unshift((record) => this.updateProgress(file.downloadUrl, record));
    // The bare address is enough as content key here, since no key can change what the bytes turn
    // into. Without a decryptor the job does not report its chunks to the observers.
    if (!file.encrypted) return new DownloadJob(file, file.downloadUrl, false, observers);

    const encryptor = await this.encryption.getFileEncryptor(file, chat);
    // The key of a group-session file comes with its message, not with its record in the storage.
    if (!encryptor?.key) return null;
    const decryptor = new FileCipher(encryptor.key, encryptor.iv);
    // Takes the record of a broken or cancelled transfer out of the sum, where it would otherwise
    // hold `$progress` below its true value.
    const onStop = () => this.updateProgress(file.downloadUrl, null);
    return new DownloadJob(file, await encryptedContentKey(file, decryptor), decryptor, observers, onStop);
  }

  private async open(job: DownloadJob, signal: AbortSignal, storesInCache = true): Promise<ByteStream> {
    const cached = await this.cache.matchCache(job);
    // Cached content has no request that the signal could abort, so the stream itself is tied to
    // it.
    if (cached) return abortable(cached, signal);
    const stream = await this.loadFileWithStream(job, signal);
    return storesInCache ? this.cache.cacheStream(job, stream) : stream;
  }

  private async loadFileWithStream(job: DownloadJob, signal: AbortSignal): Promise<ByteStream> {
    const { downloadUrl, mxcUri } = job.file;
    const body = new FormData();
    body.set('client_key', this.session.clientSecret ?? '');
    body.set('device_id', this.session.deviceId);
    if (mxcUri) body.set('mxc_url', mxcUri);

    const { abortController } = job;
    // Joins the caller's signal and the timeout in one controller by hand. The listener stays
    // after the answer has come, so that an abort also ends the reading of the body.
    const stop = () => abortController.abort(signal.reason);
    // A signal that was aborted earlier fires no further event, so the listener alone would miss
    // it.
    if (signal.aborted) stop();
    signal.addEventListener('abort', stop);
    const timer = setTimeout(() => abortController.abort(), ANSWER_TIMEOUT_MS);
    const response = await fetch(downloadUrl, {
      method: 'POST',
      body,
      headers: { Accept: '*/*' },
      signal: abortController.signal,
    }).finally(() => clearTimeout(timer));
    // `fetch` also resolves for a status such as 403. Without this check the text of the error
    // page would be read as the file's content.
    if (!response.ok || !response.body)
      throw new Error(`The server answered with status ${response.status}.`);
    return job.read(response.body);
  }

  /** Without a record the transfer has stopped. */
  private updateProgress(address: string, record: DownloadProgress | null): void {
    // A record at 1 is finished and leaves the map like a stopped one. A stop for an address that
    // is not in the map changes nothing and emits nothing.
    if (record && record.value <= 0.99999) this.activeDownloads.set(address, record);
    else if (!this.activeDownloads.delete(address) && !record) return;
    // Weighs the transfers by size: 50 of 100 bytes and 100 of 300 give 150 / 400 = 0.375. Once
    // the first is finished, only 100 / 300 counts, so the value can fall.
    let downloaded = 0;
    let expected = 0;
    for (const { downloadedBytes, expectedSize } of this.activeDownloads.values()) {
      downloaded += downloadedBytes;
      expected += expectedSize;
    }
    // With no transfers left `expected` is 0 and is emitted itself, which avoids the NaN of 0 / 0.
    this.$progress.next(expected && downloaded / expected);
  }

  private async getDimensions(blob: Blob): Promise<Dimensions | null> {
    try {
      const bitmap = await createImageBitmap(blob);
      // Read before `close()`, which frees the pixels and sets both sizes to 0.
      const { width, height } = bitmap;
      bitmap.close();
      return { width, height };
    } catch (error) {
      console.error('[ERROR]DownloadService.safeUrlforFileInChat.getDimensions failed with reason: ', error);
      return null;
    }
  }

  private reportFailedSave(name: string, error: unknown): void {
    console.error('[ERROR] DownloadService failed to save a file', error);
    const messages = this.globalDialogMessageService;
    // The specific errors come first, as each has a message of its own; what remains gets a
    // general toast with the file's name.
    if (error instanceof NotSaved) return this.savedFiles.tellOfFailure(error);
    if (error instanceof ChecksumMismatch)
      return messages.showError(GlobalErrorKey.FileCryptoChecksumMismatch);
    const text = this.translate.instant('dashboard.cloud.download.failed', { name });
    messages.showToast(DialogMessageKind.error, text).subscribe();
  }

  private reportIncomplete(names: readonly string[]): void {
    const texts = 'dashboard.cloud.download.incomplete';
    void this.globalDialogMessageService.showNotice(
      DialogMessageKind.warning,
      `${texts}.title`,
      `${texts}.description`,
      { names: names.join(', ') },
    );
  }
}
