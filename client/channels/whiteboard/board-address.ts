import { settings } from '@core/environment/settings';

/** The link as an absolute web address; null for any other text. */
export function webAddress(link: string): URL | null {
  try {
    const url = new URL(link);
    return url.protocol === 'https:' || url.protocol === 'http:' ? url : null;
  } catch {
    return null;
  }
}

/**
 * Any member can store a link, so only the configured whiteboard service is ever framed. The client's own origin
 * never is: a page from there could lift the frame's sandbox.
 */
export function mayBeFramed(link: string, { collaboardUrl, collaboardHosts } = settings()): boolean {
  const origin = webAddress(link)?.origin;
  const allowed = [collaboardUrl, ...collaboardHosts.split(/\s+/)].map(
    (address) => webAddress(address)?.origin,
  );
  return !!origin && origin !== location.origin && allowed.includes(origin);
}

/** Catches a wrongly pasted address. Whether a link may be framed is decided when it is opened. */
export const linkIsValid = (link: string): boolean =>
  !!webAddress(link)?.href.includes('collaboard') || mayBeFramed(link);
