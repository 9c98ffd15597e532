/*
 * Escapes parameter values, then leaves lookup and interpolation to the inherited pipe. It is
 * impure so that a change of language reaches the view.
 */
import { Pipe, type PipeTransform } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { escapeHtml } from '@base/text/escape-html';

/** Translates a key for `[innerHTML]`: the parameters are escaped. For plain text, use `translate`. */
@Pipe({ name: 'safeTranslate', pure: false })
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
  // Builds a new object, so the caller's stays unchanged: { name: '<b>' } becomes { name:
  // '&lt;b&gt;' }. Null and undefined count as empty text.
  return Object.fromEntries(
    Object.entries(parameters).map(([name, value]) => [name, escapeHtml(value ?? '')]),
  );
}
