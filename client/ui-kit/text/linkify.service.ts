import { Injectable } from '@angular/core';

import { findLinks, type LinkMatch, linkifyString } from '@base/text/linkify';

/** Finds the addresses in a text. */
@Injectable({ providedIn: 'root' })
export class LinkifyService {
  find(text: string | null | undefined): LinkMatch[] {
    return findLinks(text);
  }

  /** Takes markup and wraps every link in it in an anchor. */
  linkifyString<T extends string | null | undefined>(html: T): T | string {
    return linkifyString(html);
  }
}
