import {
  DialogMessageKind,
  ErrorMessageReaction,
  type GlobalDialogMessageService,
} from '@core/dialogs/global-dialog-message.service';

/** A warning with one button. Title and message are translation keys. */
export function showNotice(
  messages: GlobalDialogMessageService,
  title: string,
  message: string,
  parameters?: Record<string, string>,
): void {
  const ok = new Map([[ErrorMessageReaction.Ok, 'globalError.action.Ok']]);
  messages.showMessageWithHtml(DialogMessageKind.warning, title, message, parameters, ok).subscribe();
}
