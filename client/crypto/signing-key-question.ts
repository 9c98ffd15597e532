import { Injectable, inject } from '@angular/core';
import { ab2HexString, base64ToAb } from '@base/crypto/encodings';
import {
  DialogMessageKind,
  ErrorMessageReaction,
  GlobalDialogMessageService,
} from '@core/dialogs/global-dialog-message.service';
import { TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';

const TEXTS = 'globalError.Encryption.UnknownSigningKey';

/** Asks whether a signing key is the user's own, where nothing but the server says so. */
@Injectable({ providedIn: 'root' })
export class SigningKeyQuestion {
  private readonly dialogs = inject(GlobalDialogMessageService);
  private readonly translate = inject(TranslateService);

  /** The fingerprint is shown as the settings show it on the user's other devices. */
  async confirm(fingerprint: string): Promise<boolean> {
    const { Continue, Cancel } = ErrorMessageReaction;
    const actions = new Map(
      [Continue, Cancel].map((reaction) => [
        reaction,
        this.translate.instant(`globalError.action.${reaction}`) as string,
      ]),
    );
    const parameters = {
      fingerprint: ab2HexString(base64ToAb(fingerprint)).replace(/..(?!$)/g, '$&:'),
    };
    const answer$ = this.dialogs.showMessageWithHtml(
      DialogMessageKind.warning,
      `${TEXTS}.title`,
      `${TEXTS}.message`,
      parameters,
      actions,
    );
    return (await firstValueFrom(answer$, { defaultValue: Cancel })) === Continue;
  }
}
