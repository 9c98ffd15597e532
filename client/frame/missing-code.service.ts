import { inject, Injectable } from '@angular/core';
import { type NavigationError, Router } from '@angular/router';
import {
  ErrorMessageReaction,
  GlobalDialogMessageService,
  GlobalErrorKey,
} from '@core/dialogs/global-dialog-message.service';
import { type MissingCode, missingCode$ } from '@core/dialogs/missing-code';
import { firstValueFrom } from 'rxjs';

const { Cancel, Ok, Retry } = ErrorMessageReaction;
/** A lost line may leave a request without any answer. */
const PATIENCE_MS = 5000;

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
    missingCode$.subscribe((missing) => void this.hear(missing));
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
    const canReload = isOutdated && isWanted && !!(await ask(document.baseURI))?.ok;
    this.isAsking = false;
    if (!isWanted) return;
    if (!isOutdated) return void this.router.navigateByUrl(address!);
    if (!canReload) return this.explain(error, address);
    location.hash = address ?? location.hash;
    location.reload();
  }

  private async hear({ error, isTriedAgain }: MissingCode): Promise<void> {
    if (!isTriedAgain || (await isReplaced(error))) await this.explain(error);
  }
}

export function tellFailedNavigation({ url, error }: NavigationError): void {
  console.error(`[ERROR] "${url}" could not be opened`, error);
  void inject(MissingCodeService).explain(error, url);
}

/** Only a server that answers, and lacks the file, has a new build. Some answer with a page in its place. */
async function isReplaced(error: unknown): Promise<boolean> {
  const [file] = /\w+:\/\/[^\s'"]+/.exec(String(error)) ?? [document.baseURI];
  const answer = await ask(file);
  if (!answer || answer.status >= 500) return false;
  return !answer.ok || !answer.headers.get('content-type')?.includes('javascript');
}

const ask = (address: string): Promise<Response | null> =>
  fetch(address, { cache: 'no-store', signal: AbortSignal.timeout(PATIENCE_MS) }).catch(() => null);
