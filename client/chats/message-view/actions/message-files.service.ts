import { Injectable, inject } from '@angular/core';
import { CloudFileService } from '@api/files/cloud-file.service';
import type { Chat } from '@core/models/chats/chat';
import type { CloudFile } from '@core/models/files/cloud-file';
import { FolderType } from '@core/models/files/cloud-item';
import { desktopOpenableFileTypes } from '@core/models/files/file-types';
import { FeedbackService } from '@core/services/feedback.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { DownloadService } from '@files/entries/downloads';
import { TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';

const BANNER_MS = 3000;
const PROGRESS_BANNER_MS = 30_000;

/** What the user can do with the file of a message. */
@Injectable({ providedIn: 'root' })
export class MessageFilesService {
  private readonly downloads = inject(DownloadService);
  private readonly files = inject(CloudFileService);
  private readonly session = inject(TolvarinService);
  private readonly feedback = inject(FeedbackService);
  private readonly translate = inject(TranslateService);

  /** With `mayOpen`, the desktop app opens a plain document in the system's own program. */
  save(file: CloudFile, chat: Chat | null, mayOpen = false): void {
    const isOpenable = mayOpen && !file.encrypted && desktopOpenableFileTypes.includes(file.ext);
    if (isOpenable && this.downloads.saveAndOpenUnencryptedFile(file, true)) return;
    void this.downloads.saveFile(file, chat);
  }

  /** Into the top of the user's own storage. */
  async copy({ id }: CloudFile): Promise<void> {
    this.showBanner('success', 'dashboard.chats.chat.fileLoading', PROGRESS_BANNER_MS);
    const result = await firstValueFrom(
      this.files.copy(id, 0, FolderType.Personal, this.session.userInfo!.id),
    );
    if (result === true) this.showBanner('success', 'dashboard.chats.chat.fileCopied', BANNER_MS);
    else this.showBanner('error', 'dashboard.chats.chat.fileCopyFailed', BANNER_MS);
  }

  private showBanner(type: 'success' | 'error', textKey: string, milliseconds: number): void {
    this.feedback.setFeedback({ type, text: this.translate.instant(textKey), milliseconds });
  }
}
