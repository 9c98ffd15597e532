import { DestroyRef, inject } from '@angular/core';
import { Router } from '@angular/router';
import { getAppBaseUrl } from '@base/utils';
import { TolvarinService } from '@core/session/tolvarin.service';

/** These belong to somebody who is not signed in. */
const PUBLIC_PAGES = /^\/(?:start|register|logout)\b/;

const withoutSlash = (address: string): string => address.replace(/\/$/, '');

/**
 * Links to the client's own screens, such as an invitation into a conference, open here: the desktop program hands what
 * it opens to the browser. A new tab belongs to whoever works in this window. Without "Stay signed in" a script has to open
 * it for that: the browser's own would have no session, or that of somebody else who stays signed in.
 */
export function openOwnLinksHere(): void {
  const router = inject(Router);
  const session = inject(TolvarinService);

  const placeOf = ({ href }: HTMLAnchorElement): string | null => {
    const [page, place] = href.split('#');
    const isOwn = [getAppBaseUrl(), session.baseUrl].some((own) => withoutSlash(own) === withoutSlash(page));
    return isOwn && place?.startsWith('/') && !PUBLIC_PAGES.test(place) ? place : null;
  };

  const onClick = (event: MouseEvent) => {
    const { target, button, ctrlKey, metaKey, shiftKey, altKey, defaultPrevented } = event;
    const link = (target as Element).closest<HTMLAnchorElement>('a[href]');
    const place = link && placeOf(link);
    if (!place || altKey || defaultPrevented || button > 1) return;
    const opensTab = button === 1 || ctrlKey || metaKey || shiftKey;
    if (opensTab ? session.stayLoggedIn : link.target !== '_blank') return;
    event.preventDefault();
    if (opensTab) window.open(link.href);
    else void router.navigateByUrl(place);
  };

  const end = new AbortController();
  for (const click of ['click', 'auxclick'] as const)
    document.addEventListener(click, onClick, { signal: end.signal });
  inject(DestroyRef).onDestroy(() => end.abort());
}
