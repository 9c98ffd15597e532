import { Injectable, inject } from '@angular/core';
import { ab2HexString, base64ToAb } from '@base/crypto/encodings';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';

const TEXTS = 'globalError.Encryption.UnknownSigningKey';

/** Asks whether a signing key is the user's own, where nothing but the server says so. */
@Injectable({ providedIn: 'root' })
export class SigningKeyQuestion {
  private readonly dialogs = inject(GlobalDialogMessageService);

  /** The fingerprint is shown as the settings show it on the user's other devices. */
  confirm(fingerprint: string): Promise<boolean> {
    return this.dialogs.askToContinue(`${TEXTS}.title`, `${TEXTS}.message`, {
      fingerprint: ab2HexString(base64ToAb(fingerprint)).replace(/..(?!$)/g, '$&:'),
    });
  }
}
