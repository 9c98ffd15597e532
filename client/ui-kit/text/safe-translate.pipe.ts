import { Pipe, type PipeTransform } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { escapeHtml } from '@base/text/escape-html';

/**
 * Translates a key; what is put into the text is escaped first, since some texts are shown as markup. Where a text with
 * names in it is shown as plain text, the library's own pipe fits: there "R&D" must not become "R&amp;D".
 */
@Pipe({ name: 'translate', pure: false })
export class SafeTranslatePipe extends TranslatePipe implements PipeTransform {
  static escapeHtml(value: unknown): string {
    return escapeHtml(value);
  }

  override transform(key: string | null | undefined, ...parameters: unknown[]): string {
    return super.transform(key, ...parameters.map(escapeValues)) ?? '';
  }
}

function escapeValues(parameters: unknown): unknown {
  if (typeof parameters !== 'object' || parameters === null) return parameters;
  return Object.fromEntries(
    Object.entries(parameters).map(([name, value]) => [name, escapeHtml(value ?? '')]),
  );
}
