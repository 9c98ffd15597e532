/*
 * Turns a plain text into the markup of its host's innerHTML, computed again when the input
 * changes.
 */
import { computed, Directive, inject, input } from '@angular/core';
import { displayText } from '@base/text/display-text';

import { escapeHtml } from '@base/text/escape-html';
import { isolateNumbers } from '@base/text/isolate-numbers';

import { LinkifyService } from './linkify.service';

/** Shows a plain text with its addresses as links. */
@Directive({ selector: '[appLinkify]', host: { '[innerHTML]': 'html()' } })
export class LinkifyDirective {
  readonly appLinkify = input<string | null | undefined>('');
  private readonly links = inject(LinkifyService);

  /**
   * Escaping comes before linking: linkifyString takes markup, and its anchors would show as text
   * if they were escaped after it.
   */
  protected readonly html = computed(() =>
    isolateNumbers(this.links.linkifyString(escapeHtml(displayText(this.appLinkify() ?? '')))),
  );
}
