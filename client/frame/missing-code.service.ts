import { inject, Injectable } from '@angular/core';
import { type NavigationError, Router } from '@angular/router';
import {
  ErrorMessageReaction,
  GlobalDialogMessageService,
  GlobalErrorKey,
} from '@core/dialogs/global-dialog-message.service';
import { missingCode$ } from '@core/dialogs/missing-code';
import { firstValueFrom } from 'rxjs';

const { Cancel, Retry } = ErrorMessageReaction;

/**
 * Code could not be fetched: the network is gone, or a new version has replaced it on the server, and then only a new
 * start of the page helps.
 */
@Injectable({ providedIn: 'root' })
export class MissingCodeService {
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly router = inject(Router);
  private isAsking = false;

  constructor() {
    missingCode$.subscribe(() => void this.offerReload(location.hash));
  }

  /** Leads to `address` if the user agrees. */
  async offerReload(address: string): Promise<void> {
    if (this.isAsking) return;
    this.isAsking = true;
    // Without any screen yet, there is nothing to go back to.
    const reactions = this.router.navigated ? [Cancel, Retry] : [Retry];
    const question = this.messages.showErrorWithCustomReactions(GlobalErrorKey.MissingCode, reactions);
    const reaction = await firstValueFrom(question);
    const isServerThere = reaction === Retry && (await isAnswered());
    this.isAsking = false;
    if (reaction !== Retry) return;
    // Without a server, the browser would replace the page by an error of its own.
    if (!isServerThere) return this.offerReload(address);
    location.hash = address;
    location.reload();
  }
}

export function tellFailedNavigation({ url, error }: NavigationError): void {
  console.error(`[ERROR] "${url}" could not be opened`, error);
  void inject(MissingCodeService).offerReload(url);
}

const isAnswered = (): Promise<boolean> =>
  fetch(document.baseURI, { cache: 'no-store' }).then(
    ({ ok }) => ok,
    () => false,
  );
