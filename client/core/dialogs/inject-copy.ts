import { inject } from '@angular/core';
import { writeToClipboard } from '@base/clipboard';
import { DialogMessageKind, GlobalDialogMessageService } from './global-dialog-message.service';

/** Copies to the clipboard and says so, or that it failed where there is a text for that. Both are translation keys. */
export function injectCopy(
  copiedKey = 'dashboard.settings.encryption.keyFingerprint.text.copy.successful',
  failedKey?: string,
): (data: ClipboardItem | string) => Promise<void> {
  const messages = inject(GlobalDialogMessageService);
  return async (data) => {
    const isCopied = await writeToClipboard(data);
    if (isCopied) messages.showToastWithHtml(DialogMessageKind.success, copiedKey).subscribe();
    else if (failedKey) messages.showToastWithHtml(DialogMessageKind.error, failedKey).subscribe();
  };
}
