import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import type { Chat } from '@core/models/chats/chat';
import { FileEncryptionMethod } from '@core/models/files/cloud-file';
import { FileChangeAction } from '@core/models/files/storage-quota';
import { UploadFileStateEnum } from '@core/models/files/upload-chunk';
import { selectActiveCompany } from '@core/store/companies';
import { EncryptionService } from '@crypto/encryption.service';
import { injectDialogs } from '@kit/modal/dialogs';
import { withAccessKey } from '@messaging/chats/chat-changes';
import { Store } from '@ngrx/store';
import { distinct, filter, map, merge, mergeMap } from 'rxjs';
import { PendingUploadsService } from '../upload-dialog/pending-uploads.service';
import { ResumableFileUploadService } from '../upload/resumable-file-upload.service';
import { FileAndFolderService } from './file-and-folder.service';
import { encryptsFiles } from './storage-items';

const MAX_FILES = 100;

/** Uploads dropped and picked files into the open folder. Provided by the screen, with which its warnings close. */
@Injectable()
export class StorageUploads {
  private readonly storage = inject(FileAndFolderService);
  private readonly queue = inject(ResumableFileUploadService);
  private readonly pending = inject(PendingUploadsService);
  private readonly encryption = inject(EncryptionService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly router = inject(Router);
  private readonly company = inject(Store).selectSignal(selectActiveCompany);
  private readonly dialogs = injectDialogs();

  /** `chat` is the one whose storage is shown; without one, the files are not encrypted. */
  async uploadFiles(all: readonly File[], chat: Chat | null): Promise<void> {
    if (chat?.isDeviceEncrypted) return this.sendAsMessages(all, chat);
    const empty = all.filter(({ size }) => !size);
    if (all.length > MAX_FILES) return this.warn('dashboard.cloud.maxFiles.description2');
    const files = all.filter(({ size }) => size);
    const refusal = files.length ? await this.addToQueue(files, chat) : null;
    if (refusal) this.warn(refusal);
    else if (empty.length) this.warn('dashboard.cloud.fileSize.description', empty);
  }

  /** Yields the text of the reason if nothing was queued. */
  private async addToQueue(files: File[], chat: Chat | null): Promise<string | null> {
    // Read before anything is awaited: the user may open another folder meanwhile.
    const { folderType, folderTypeId } = this.storage;
    const folderId = this.storage.getFolderId();
    const isEncrypted = !!chat && encryptsFiles(chat, this.company());
    const key = isEncrypted ? (await withAccessKey(chat, this.encryption)).accessKey : null;
    if (isEncrypted && !key) return 'dashboard.cloud.maxFiles.noChatKey';

    const method = key ? FileEncryptionMethod.Old : FileEncryptionMethod.None;
    const uploads = await this.queue.addFiles(files, folderId, folderType, folderTypeId, key, method);
    if (!uploads) return 'dashboard.cloud.maxFiles.description';
    for (const upload of uploads)
      upload.$uploadFinished.subscribe(
        (file) => file && this.storage.reportChange(file, FileChangeAction.Created),
      );
    // Only the transfers panel shows a failure, and it may be closed. One hint for each reason serves the whole batch.
    merge(...uploads.map((upload) => upload.$uploadState.pipe(map(() => upload))))
      .pipe(
        filter(({ uploadState }) => uploadState === UploadFileStateEnum.Error),
        map(({ isFileLost }) =>
          isFileLost ? 'dashboard.cloud.filesChanged' : 'dashboard.cloud.uploadFailed',
        ),
        distinct(),
        mergeMap((text) => this.messages.showToastWithHtml(DialogMessageKind.error, text)),
      )
      .subscribe();
    return null;
  }

  /** In such a channel only a message carries a file's key. */
  private async sendAsMessages(files: readonly File[], chat: Chat): Promise<void> {
    this.pending.offer(chat, files);
    await this.router.navigate(['/chats/messages', chat.type, chat.id], {
      queryParams: { openFileUpload: true },
    });
  }

  private warn(text: string, files: readonly File[] = []): void {
    void this.dialogs.open(
      () => import('../dialogs/upload-warning-modal.component').then((m) => m.UploadWarningModalComponent),
      { text, files },
    );
  }
}
