import { DestroyRef, inject } from '@angular/core';
import { Router } from '@angular/router';
import { getAppBaseUrl } from '@base/utils';
import { TolvarinService } from '@core/session/tolvarin.service';

/** These belong to somebody who is not signed in. */
const PUBLIC_PAGES = /^\/(?:start|register|logout)\b/;

const withoutSlash = (address: string): string => address.replace(/\/$/, '');

/**
 * Links to the client's own screens, such as an invitation into a conference, open here: a new tab has a session only
 * if the user stays signed in, and the desktop program hands what it opens to the browser.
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
    const { target, ctrlKey, metaKey, shiftKey, altKey, defaultPrevented } = event;
    if (ctrlKey || metaKey || shiftKey || altKey || defaultPrevented) return;
    const link = (target as Element).closest<HTMLAnchorElement>('a[target="_blank"]');
    const place = link && placeOf(link);
    if (!place) return;
    event.preventDefault();
    void router.navigateByUrl(place);
  };

  document.addEventListener('click', onClick);
  inject(DestroyRef).onDestroy(() => document.removeEventListener('click', onClick));
}
