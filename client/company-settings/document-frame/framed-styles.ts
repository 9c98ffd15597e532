/**
 * Splits markup into texts (even places) and what stands between them (odd places). Somebody else may have written it:
 * a comment without an end takes the rest, and a tag ends before the next, so that no search begins again and again.
 */
export const TAG = /(<!--[^]*?(?:-->|$)|<[a-z/!](?:=\s*"[^"]*"|=\s*'[^']*'|=(?!\s*["'])|[^<>=])*>)/i;

/** Keeps attributes where the parser does not look for them. */
const ASIDE = 'data-as-written-';
const KEPT = `${ASIDE}style`;
const ATTRIBUTE = /=\s*(?:"[^"]*"|'[^']*'|[^\s>]*)|[^\s=/>]+/g;

/**
 * The page's content policy binds a framed document too. It lets style elements with the page's nonce pass, but refuses
 * and reports each `style` attribute, so these are put aside until `apply` sets them by script. So are the attributes that
 * hold scripts, which never run.
 */
export function putStylesAside(html: string, nonce: string | null): string {
  const parts = html.split(TAG);
  for (let at = 1; at < parts.length; at += 2)
    if (/^<[a-z]/i.test(parts[at]))
      parts[at] = parts[at]
        .replace(ATTRIBUTE, (word) => (/^(style|on\w+)$/i.test(word) ? ASIDE + word.toLowerCase() : word))
        .replace(/^<style(?=[\s/>])/i, `$& nonce="${nonce ?? ''}"`);
  return parts.join('');
}

/** The `style` attributes of a framed document. Those that nobody changes leave it as they were written. */
export class FramedStyles {
  /** How the browser spells what was written. */
  private readonly spellings = new Map<string, string>();

  apply(root: ParentNode): void {
    for (const element of root.querySelectorAll<HTMLElement>(`[${KEPT}]`)) {
      const written = element.getAttribute(KEPT)!;
      element.style.cssText = written;
      this.spellings.set(written, spellingOf(element));
    }
  }

  /** The markup inside a copy of an element of the document. */
  markupIn(copy: Element): string {
    for (const element of copy.querySelectorAll(`[${KEPT}]`)) {
      const isUnchanged = this.spellings.get(element.getAttribute(KEPT)!) === spellingOf(element);
      element.removeAttribute(isUnchanged ? 'style' : KEPT);
    }
    return copy.innerHTML.replaceAll(ASIDE, '').replace(/(<style) nonce="[^"]*"/gi, '$1');
  }
}

/** Styles that the browser does not know leave an empty attribute or none. */
const spellingOf = (element: Element) => element.getAttribute('style') ?? '';
