import { DestroyRef, inject, signal } from '@angular/core';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';

/**
 * The error that a dialog shows, as a translation key. If the user has closed the dialog while its request ran, a toast
 * tells it.
 */
export function injectDialogError() {
  const messages = inject(GlobalDialogMessageService);
  const lifetime = inject(DestroyRef);
  const error = signal('');
  const set = (text: string) => {
    if (!lifetime.destroyed) error.set(text);
    else if (text) messages.showToastWithHtml(DialogMessageKind.error, text).subscribe();
  };
  return Object.assign(() => error(), { set });
}
