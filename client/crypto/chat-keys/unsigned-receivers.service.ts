import { Injectable, inject } from '@angular/core';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';

const TEXTS = 'globalError.Encryption.ReceiverInvalidSignature';

/** Asks whether a chat key may go to people whose keys nobody vouches for. */
@Injectable({ providedIn: 'root' })
export class UnsignedReceiversService {
  private readonly dialogs = inject(GlobalDialogMessageService);

  /** `isInvalid`: somebody's keys have a signature, but not a valid one. */
  confirm(isInvalid = false): Promise<boolean> {
    return this.dialogs.askToContinue(`${TEXTS}.title`, `${TEXTS}.${isInvalid ? 'invalid' : 'message'}`);
  }
}
