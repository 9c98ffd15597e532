export const APP_PROTOCOL = 'tolvarin';

/** Messages beside the bridge, which has no function for them yet. */
export const DEEP_LINK_FETCH = 'get-deep-link';
export const DEEP_LINK_PUSH = 'deep-link';

/** It may hold a token, so it is never logged. */
export interface DeepLinkData {
  url: string;
  email?: string;
  token?: string;
}

export const isValidUrl = (text: string): boolean => URL.canParse(text);

export function parseDeepLinkURL(text: string): DeepLinkData | null {
  if (!isValidUrl(text)) return null;
  const query = new URL(text).searchParams;
  const link: DeepLinkData = { url: text.trim() };
  for (const name of ['email', 'token'] as const) if (query.has(name)) link[name] = query.get(name)!.trim();
  return link;
}

/** Takes the first link out of the list, so that a reload does not find it again. */
export function checkDeepLinkUrlInCommandLineArgs(args: string[]): DeepLinkData | null {
  const at = args.findIndex((word) => word.startsWith(`${APP_PROTOCOL}://`) && isValidUrl(word));
  return at < 0 ? null : parseDeepLinkURL(args.splice(at, 1)[0]);
}
