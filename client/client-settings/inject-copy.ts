/*
 * Looks up the message service when injectCopy() is called, so that call needs an injection
 * context; the function it returns can run later, for example on a click.
 */
import { inject } from '@angular/core';
import { writeToClipboard } from '@base/clipboard';
import { DialogMessageKind } from '@core/dialogs/dialog-message';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';

/** Copies a text to the clipboard, and says so if that worked. */
export function injectCopy(): (text: string) => Promise<void> {
  const messages = inject(GlobalDialogMessageService);
  const copied = 'dashboard.settings.encryption.keyFingerprint.text.copy.successful';
  // A failed copy shows no message here.
  return async (text) => {
    if (await writeToClipboard(text))
      messages.showToastWithHtml(DialogMessageKind.success, copied).subscribe();
  };
}
