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
