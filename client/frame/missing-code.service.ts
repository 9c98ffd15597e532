import { inject, Injectable } from '@angular/core';
import { type NavigationError, Router } from '@angular/router';
import {
  ErrorMessageReaction,
  GlobalDialogMessageService,
  GlobalErrorKey,
} from '@core/dialogs/global-dialog-message.service';
import { askFor, isReplaced, missingCode$ } from '@core/dialogs/missing-code';
import { firstValueFrom } from 'rxjs';

const { Cancel, Ok, Retry } = ErrorMessageReaction;

/**
 * Code could not be fetched: the line is lost, and it can be had later, or a new version has replaced it on the server,
 * and then only a new start of the page helps.
 */
@Injectable({ providedIn: 'root' })
export class MissingCodeService {
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly router = inject(Router);
  private isAsking = false;

  constructor() {
    missingCode$.subscribe((error) => void this.explain(error));
  }

  /** Leads to `address`, if there is one, when the user agrees. What they pressed here can be pressed again. */
  async explain(error: unknown, address?: string): Promise<void> {
    if (this.isAsking) return;
    this.isAsking = true;
    const isOutdated = await isReplaced(error);
    // Without any screen yet, there is nothing to go back to.
    const choices = this.router.navigated ? [Cancel, Retry] : [Retry];
    const question = isOutdated
      ? this.messages.showErrorWithCustomReactions(GlobalErrorKey.MissingCode, choices)
      : this.messages.showErrorWithCustomReactions(GlobalErrorKey.NoConnection, address ? choices : [Ok]);
    const isWanted = (await firstValueFrom(question)) === Retry;
    // Without a server, the browser would replace the page by an error of its own.
    const canReload = isOutdated && isWanted && !!(await askFor(document.baseURI))?.ok;
    this.isAsking = false;
    if (!isWanted) return;
    if (!isOutdated) return void this.router.navigateByUrl(address!);
    if (!canReload) return this.explain(error, address);
    location.hash = address ?? location.hash;
    location.reload();
  }
}

export function tellFailedNavigation({ url, error }: NavigationError): void {
  console.error(`[ERROR] "${url}" could not be opened`, error);
  void inject(MissingCodeService).explain(error, url);
}
