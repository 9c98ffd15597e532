import { Injectable, inject } from '@angular/core';
import {
  DialogMessageKind,
  ErrorMessageReaction,
  GlobalDialogMessageService,
} from '@core/dialogs/global-dialog-message.service';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';
import { TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';

const TEXTS = 'dashboard.chats.readableFile';

/** Asks before the first file goes into an encrypted chat that the organisation's server can read. */
@Injectable({ providedIn: 'root' })
export class ReadableFiles {
  private readonly dialogs = inject(GlobalDialogMessageService);
  private readonly translate = inject(TranslateService);

  @persistedField(StorageKey.ReadableFiles) private accessor agreedFor: readonly number[] = [];

  async mayBeSent(companyId: number): Promise<boolean> {
    if (this.agreedFor.includes(companyId)) return true;
    const { Continue, Cancel } = ErrorMessageReaction;
    const texts = [
      `${TEXTS}.title`,
      `${TEXTS}.message`,
      'globalError.action.Continue',
      'globalError.action.Cancel',
    ];
    const [title, message, go, stop] = texts.map((key) => this.translate.instant(key) as string);
    const actions = new Map([
      [Continue, go],
      [Cancel, stop],
    ]);
    const answer$ = this.dialogs.showMessage(DialogMessageKind.warning, title, message, actions);
    const isAgreed = (await firstValueFrom(answer$, { defaultValue: Cancel })) === Continue;
    if (isAgreed) this.agreedFor = [...this.agreedFor, companyId];
    return isAgreed;
  }
}
