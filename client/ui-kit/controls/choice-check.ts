import { DOCUMENT, inject } from '@angular/core';
import { contains } from '@base/text/searching';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';

/**
 * For what acts on choices. False while a search field marked with `data-for-choice` still holds a name: whoever typed it
 * takes it for chosen, so they are told and led back to it.
 */
export function injectChoiceCheck(): () => boolean {
  const messages = inject(GlobalDialogMessageService);
  const document = inject(DOCUMENT);
  return () => {
    const fields = document.querySelectorAll<HTMLInputElement>('[data-for-choice] input:not([inert] *)');
    const field = [...fields].find(({ value }) => value.trim());
    if (!field) return true;
    field.focus();
    field.click(); // opens a floating list
    const parameters = { name: field.value.trim() };
    messages
      .showToastWithHtml(DialogMessageKind.info, 'shared.components.choiceCheck', parameters)
      .subscribe();
    return false;
  };
}

/** A picker no longer lists what is chosen: whoever types its name again finds nothing, and lacks nothing. */
export const isNamedAmong = (text: string, chosen: readonly { name: string }[]): boolean =>
  chosen.some(({ name }) => text.split(/\s+/).every((word) => contains(name, word)));
