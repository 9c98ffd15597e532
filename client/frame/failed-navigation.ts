import { inject } from '@angular/core';
import type { NavigationError } from '@angular/router';
import {
  ErrorMessageReaction,
  GlobalDialogMessageService,
  GlobalErrorKey,
} from '@core/dialogs/global-dialog-message.service';

const { Cancel, Retry } = ErrorMessageReaction;

/** A screen's code could not be fetched: the network is gone, or a new version has replaced it on the server. */
export function tellFailedNavigation({ url, error }: NavigationError): void {
  console.error(`[ERROR] "${url}" could not be opened`, error);
  inject(GlobalDialogMessageService)
    .showErrorWithCustomReactions(GlobalErrorKey.TimeoutError, [Cancel, Retry])
    .subscribe((reaction) => {
      if (reaction !== Retry) return;
      location.hash = url;
      location.reload(); // the browser does not ask again for a script that it failed to fetch
    });
}
