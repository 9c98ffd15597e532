import { Injectable, inject } from '@angular/core';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';

const TEXTS = 'dashboard.chats.readableFile';

/** Asks before the first file goes into an encrypted chat that the organisation's server can read. */
@Injectable({ providedIn: 'root' })
export class ReadableFiles {
  private readonly dialogs = inject(GlobalDialogMessageService);

  @persistedField(StorageKey.ReadableFiles) private accessor agreedFor: readonly number[] = [];

  async mayBeSent(companyId: number): Promise<boolean> {
    if (this.agreedFor.includes(companyId)) return true;
    const isAgreed = await this.dialogs.askToContinue(`${TEXTS}.title`, `${TEXTS}.message`);
    if (isAgreed) this.agreedFor = [...this.agreedFor, companyId];
    return isAgreed;
  }
}
