import { Injectable, inject } from '@angular/core';
import {
  DialogMessageKind,
  ErrorMessageReaction,
  GlobalDialogMessageService,
} from '@core/dialogs/global-dialog-message.service';
import { TranslateService } from '@ngx-translate/core';
import { type Observable, map } from 'rxjs';

const TEXTS = 'globalError.Encryption.ReceiverInvalidSignature';

/** Asks whether a chat key may go to people whose keys nobody vouches for. */
@Injectable({ providedIn: 'root' })
export class UnsignedReceiversService {
  private readonly dialogs = inject(GlobalDialogMessageService);
  private readonly translate = inject(TranslateService);

  confirm(): Observable<boolean> {
    const actions = new Map(
      [ErrorMessageReaction.Continue, ErrorMessageReaction.Cancel].map((reaction) => [
        reaction,
        this.translate.instant(`globalError.action.${reaction}`) as string,
      ]),
    );
    return this.dialogs
      .showMessageWithHtml(
        DialogMessageKind.warning,
        `${TEXTS}.title`,
        `${TEXTS}.message`,
        undefined,
        actions,
      )
      .pipe(map((reaction) => reaction === ErrorMessageReaction.Continue));
  }
}
