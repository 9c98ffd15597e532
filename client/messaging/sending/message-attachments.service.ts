import { Injectable, inject } from '@angular/core';
import { CloudFileService } from '@api/files/cloud-file.service';
import { DataEncoding } from '@base/crypto/enums';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import type { Chat } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import { type CloudFile, FileEncryptionMethod } from '@core/models/files/cloud-file';
import { EncryptionService } from '@crypto/encryption.service';
import { SecurityService } from '@crypto/security.service';
import { filter, firstValueFrom, map, merge } from 'rxjs';
import { type AttachmentUpload, AttachmentUploads } from './attachment-uploads';
import { NotSendable } from './not-sendable';

const PROGRESS_SHOWN_MS = 800;

/** Brings the file of a message into the chat that the message goes to. */
@Injectable({ providedIn: 'root' })
export class MessageAttachmentsService {
  private readonly storage = inject(AttachmentUploads);
  private readonly encryption = inject(EncryptionService);
  private readonly security = inject(SecurityService);
  private readonly files = inject(CloudFileService);

  /** So that another try goes on where the last one ended. */
  private readonly uploads = new WeakMap<CloudFile, AttachmentUpload>();

  /**
   * The stored file of a message; null when it could not be uploaded. A stored one is returned as it is.
   * Without a chat, it goes into the user's own storage.
   */
  async uploadFile(
    message: Message,
    chat: Chat | null,
    method: FileEncryptionMethod,
  ): Promise<CloudFile | null> {
    const [file] = message.files;
    if (!file.nativeFileObject) return file;
    const upload = await this.uploadOf(file, file.nativeFileObject, chat, method);
    if (!upload) return null;
    if (upload.uploadedFile) return upload.uploadedFile;

    const progress = upload.$uploadProgress.subscribe((fraction) => {
      file.uploadProgress$.next(fraction);
      if (fraction === 1) setTimeout(() => file.uploadProgress$.next(null), PROGRESS_SHOWN_MS);
    });
    const failure$ = upload.$uploadState.pipe(
      filter((state) => state === 'error'),
      map(() => null),
    );
    const stored = await firstValueFrom(merge(upload.$uploadFinished, failure$), { defaultValue: null });
    progress.unsubscribe();
    if (stored) return stored;

    file.uploadProgress$.next(null);
    if (upload.isFileLost) {
      Object.assign(message, { files: [], lostFiles: [...message.lostFiles, file.name] });
      throw new NotSendable('The file was changed or moved after it had been chosen.');
    }
    if (upload.uploadState !== 'canceled') return null;
    this.uploads.delete(file);
    file.uploadCanceled = true;
    throw new NotSendable('The upload was cancelled.');
  }

  /**
   * Lets the members of an encrypted chat open a file that is stored elsewhere. True also for a file whose key this
   * user cannot open, as nobody could hand it on.
   */
  async shareKey(file: CloudFile, chat: Chat): Promise<boolean> {
    const chatKey = await chat.getAccessCryptoKey();
    if (!chatKey || !(await this.encryption.decryptFileKey(file))) return true;
    const { encryptedFileAccessKey, fileAccessIv } = await EncryptionService.encryptFileKeyWithAccessKey(
      chatKey,
      file.decryptedKey,
    );
    const iv = SubtleCryptoWrapper.arrayBufferTo(fileAccessIv, DataEncoding.HEX);
    const set$ = this.security.setFileAccessKey(file.id, chat.type, chat.id, encryptedFileAccessKey, iv);
    return (await firstValueFrom(set$)) === true;
  }

  private async uploadOf(
    file: CloudFile,
    native: File,
    chat: Chat | null,
    method: FileEncryptionMethod,
  ): Promise<AttachmentUpload | null> {
    const begun = this.uploads.get(file);
    if (begun && begun.encAlgorithm === FileEncryptionMethod.None && method !== FileEncryptionMethod.None)
      this.withdraw(begun, file);
    else if (begun) {
      if (begun.uploadState === 'error') begun.resume();
      return begun;
    }
    const { type, id, accessKey } = chat ?? {};
    const withThumbnail = !native.type.startsWith('image/');
    const key = method === FileEncryptionMethod.Old ? (accessKey ?? null) : null;
    const [upload] = (await this.storage.addFiles([native], 0, type, id, key, method, withThumbnail)) ?? [];
    if (upload) this.uploads.set(file, upload);
    return upload ?? null;
  }

  /** Nothing readable stays behind in a chat that got its key meanwhile. */
  private withdraw(upload: AttachmentUpload, { id }: CloudFile): void {
    upload.cancel();
    // With an id, the file is in a message that the server may have stored.
    if (upload.uploadedFile && !id) void firstValueFrom(this.files.delete(upload.uploadedFile.id));
  }
}
