/** Splits markup into texts (even places) and what stands between them (odd places). */
export const TAG = /(<!--[^]*?-->|<[a-z/!](?:=\s*"[^"]*"|=\s*'[^']*'|=(?!\s*["'])|[^>=])*>)/i;

/** Keeps an element's styles where the parser does not look for them. */
const KEPT = 'data-style-as-written';
const ATTRIBUTE = /=\s*(?:"[^"]*"|'[^']*'|[^\s>]*)|[^\s=/>]+/g;

/**
 * The page's content policy binds a framed document too. It lets style elements with the page's nonce pass, but refuses
 * and reports each `style` attribute, so these are put aside until `applyStyles` sets them by script.
 */
export function putStylesAside(html: string, nonce: string | null): string {
  const parts = html.split(TAG);
  for (let at = 1; at < parts.length; at += 2)
    if (/^<[a-z]/i.test(parts[at]))
      parts[at] = parts[at]
        .replace(ATTRIBUTE, (word) => (word.toLowerCase() === 'style' ? KEPT : word))
        .replace(/^<style(?=[\s/>])/i, `$& nonce="${nonce ?? ''}"`);
  return parts.join('');
}

/** Returns each styled element with its styles as the browser spells them. */
export const applyStyles = (document: Document): Map<Element, string | null> =>
  new Map(
    [...document.querySelectorAll<HTMLElement>(`[${KEPT}]`)].map((element) => {
      element.style.cssText = element.getAttribute(KEPT)!;
      return [element, element.getAttribute('style')];
    }),
  );

/** The browser's own editing commands write `style` attributes, which the policy refuses as well. */
export function applyEditedStyles(document: Document): void {
  const apply = () => {
    for (const { style, attributes } of document.querySelectorAll<HTMLElement>('[style]')) {
      const written = attributes.getNamedItem('style')!.value;
      if (style.cssText !== written) style.cssText = written;
    }
  };
  new MutationObserver(apply).observe(document, {
    attributeFilter: ['style'],
    childList: true,
    subtree: true,
  });
}

/** The markup that `pick` takes from a copy of the document. Styles that nobody changed are spelled as written. */
export function markupOf(
  document: Document,
  applied: ReadonlyMap<Element, string | null>,
  pick: (copy: Document) => string,
): string {
  const copy = document.cloneNode(true) as Document;
  const copies = copy.querySelectorAll(`[${KEPT}]`);
  document.querySelectorAll(`[${KEPT}]`).forEach((element, index) => {
    const isUnchanged = applied.get(element) === element.getAttribute('style');
    copies[index].removeAttribute(isUnchanged ? 'style' : KEPT);
  });
  return pick(copy)
    .replaceAll(KEPT, 'style')
    .replace(/(<style) nonce="[^"]*"/gi, '$1');
}
