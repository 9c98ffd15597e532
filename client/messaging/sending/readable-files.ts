import { Injectable, inject } from '@angular/core';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';

const TEXTS = 'dashboard.chats.readableFile';

/**
 * Asks before the first file goes into an encrypted chat that the organisation's server can read. One answer holds for
 * all files that were sent by then, to whichever chats; a "yes" holds for good.
 */
@Injectable({ providedIn: 'root' })
export class ReadableFiles {
  private readonly dialogs = inject(GlobalDialogMessageService);

  @persistedField(StorageKey.ReadableFiles) private accessor agreedFor: readonly number[] = [];

  private readonly refusedAt = new Map<number, number>();
  private readonly questions = new Map<number, Promise<boolean>>();

  /** `sentAt` is by `performance.now()`. */
  async mayBeSent(companyId: number, sentAt: number): Promise<boolean> {
    if (this.agreedFor.includes(companyId)) return true;
    if (sentAt <= (this.refusedAt.get(companyId) ?? -1)) return false;
    const question = this.questions.get(companyId) ?? this.ask(companyId);
    this.questions.set(companyId, question);
    return question;
  }

  private async ask(companyId: number): Promise<boolean> {
    const isAgreed = await this.dialogs.askToContinue(`${TEXTS}.title`, `${TEXTS}.message`);
    this.questions.delete(companyId);
    if (isAgreed) this.agreedFor = [...this.agreedFor, companyId];
    else this.refusedAt.set(companyId, performance.now());
    return isAgreed;
  }
}
