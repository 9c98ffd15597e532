import type { Leaving } from './desktop-runtime';

/** Whether an address leads to the page that a window was given, whatever its query and route. */
export function isOwnPage(address: string, ownPage: string): boolean {
  if (!URL.canParse(address) || !URL.canParse(ownPage)) return false;
  // Not `origin`: a blob has that of its maker, and a scheme of our own has none in Node.
  const [one, other] = [address, ownPage].map((text) => {
    const { protocol, host, pathname } = new URL(text);
    return `${protocol}//${host}${pathname}`;
  });
  return one === other;
}

/** Runs in the page. Yields its words against that step now, or true if it objects without any. The page stays. */
export const askForObjection = (to: Leaving): string => `(() => {
  const event = document.createEvent('BeforeUnloadEvent');
  event.initEvent('${to}', false, true);
  dispatchEvent(event);
  return event.returnValue || event.defaultPrevented;
})()`;
