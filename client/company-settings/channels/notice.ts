import { inject } from '@angular/core';
import {
  DialogMessageKind,
  ErrorMessageReaction,
  GlobalDialogMessageService,
} from '@core/dialogs/global-dialog-message.service';
import { TranslateService } from '@ngx-translate/core';

/** Shows a dialog that only needs to be acknowledged. Title and text are translation keys. */
export function injectNotice(kind: DialogMessageKind) {
  const messages = inject(GlobalDialogMessageService);
  const translate = inject(TranslateService);
  return (title: string, text: string, parameters?: object): void => {
    const actions = new Map([
      [ErrorMessageReaction.Ok, translate.instant('globalError.action.Ok') as string],
    ]);
    messages
      .showMessage(kind, translate.instant(title), translate.instant(text, parameters), actions)
      .subscribe();
  };
}
