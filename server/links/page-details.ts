/*
 * Fetches the page behind a link and picks out what a preview card shows. readPage checks the
 * address, opens the page, starts over for a redirect and hands the beginning of the body to
 * readDetails. Names are checked when they are resolved, literal addresses before the request. A
 * refused address, a failed request or a page without a title gives undefined.
 */
import { lookup as resolve, type LookupAddress, type LookupOptions } from 'node:dns';
import { get as getPlain, type IncomingMessage } from 'node:http';
import { get as getSecure } from 'node:https';
import { BlockList, isIP } from 'node:net';

export interface PageDetails {
  url: string;
  title: string;
  description: string;
  image: string;
}

const MAX_REDIRECTS = 3;
/**
 * Reading stops once this is passed, so the text may be longer by part of a chunk.
 */
export const MAX_BYTES = 512 * 1024;
/**
 * In milliseconds and for one request: each redirect starts a new term.
 */
const TIMEOUT = 5000;

/** Networks that only this machine and its neighbours reach: a link in a chat must not open them. */
const inner = new BlockList();
for (const [network, bits] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['224.0.0.0', 3],
] as const) {
  inner.addSubnet(network, bits, 'ipv4');
}
for (const [network, bits] of [
  ['::', 127],
  ['64:ff9b::', 96],
  ['fc00::', 7],
  ['fe80::', 10],
  ['ff00::', 8],
] as const) {
  inner.addSubnet(network, bits, 'ipv6');
}

/**
 * A host name is no address and gives false, so callers must resolve it first.
 */
export const isPublicAddress = (address: string): boolean =>
  isIP(address) !== 0 && !inner.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4');

/** Reads title, description and picture of a public page. Undefined when there is nothing to show. */
export async function readPage(link: string, redirects = MAX_REDIRECTS): Promise<PageDetails | undefined> {
  const url = URL.canParse(link) ? new URL(link) : undefined;
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return undefined;
  // URL keeps the brackets around an IPv6 host, but isIP knows the address only without them.
  const host = url.hostname.replace(/^\[|\]$/g, '');
  // Node connects to a literal address without calling lookup, so this is the only place that
  // checks it.
  if (isIP(host) && !isPublicAddress(host)) return undefined;

  const response = await open(url).catch(() => undefined);
  if (!response) return undefined;
  const { statusCode = 0, headers } = response;
  // The new address may be relative and goes through all the checks again. With no redirects left,
  // the response falls through to the status check and gives undefined.
  if (statusCode >= 300 && statusCode < 400 && headers.location && redirects > 0) {
    response.destroy();
    return readPage(new URL(headers.location, url).href, redirects - 1);
  }
  if (statusCode !== 200 || !/^text\/html|xhtml/.test(headers['content-type'] ?? '')) {
    // Drops the connection, since nobody will read the body.
    response.destroy();
    return undefined;
  }
  return readDetails(await readStart(response), url);
}

function open(url: URL): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const get = url.protocol === 'https:' ? getSecure : getPlain;
    const headers = { Accept: 'text/html', 'User-Agent': 'link-preview' };
    get(url, { headers, lookup, signal: AbortSignal.timeout(TIMEOUT) }, resolve).on('error', reject);
  });
}

/** Checks the very address that is then connected to: a name may lead elsewhere a moment later. */
function lookup(
  host: string,
  options: LookupOptions,
  callback: (error: Error | null, address: string | LookupAddress[], family?: number) => void,
): void {
  // Asks for all addresses even if the caller wants one, so that a public one is found behind an
  // inner one. The answer then takes the form that the caller asked for.
  resolve(host, { ...options, all: true }, (error, addresses) => {
    const open = (addresses ?? []).filter(({ address }) => isPublicAddress(address));
    if (error || !open.length) callback(error ?? new Error(`${host} is not public`), []);
    else if (options.all) callback(null, open);
    else callback(null, open[0].address, open[0].family);
  });
}

async function readStart(response: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  let size = 0;
  try {
    for await (const chunk of response as AsyncIterable<Buffer>) {
      chunks.push(chunk);
      size += chunk.length;
      // Leaving the loop destroys the response, which ends the download.
      if (size > MAX_BYTES) break;
    }
  } catch {
    // What came before the connection broke may hold the head already.
  }
  return Buffer.concat(chunks).toString('utf8');
}

export function readDetails(html: string, url: URL): PageDetails | undefined {
  // Tags in the body do not count, since they may come from the page's content.
  const head = html.split(/<body[\s>]/i)[0];
  const metas = new Map<string, string>();
  // No pattern here may run on into the next tag: a page of nothing but beginnings would stop the server.
  for (const [tag] of head.matchAll(/<meta\s[^<>]*>/gi)) {
    const name = attribute(tag, 'property') ?? attribute(tag, 'name');
    const content = attribute(tag, 'content');
    // The first tag with a name and some content wins; later ones of the same name are ignored.
    if (name && content && !metas.has(name.toLowerCase())) metas.set(name.toLowerCase(), content);
  }
  const title = metas.get('og:title') ?? decode(/<title[^<>]*>([^<]*)/i.exec(head)?.[1] ?? '');
  if (!title.trim()) return undefined;
  // A relative picture is resolved against the page: ../c.png on /a/b becomes /c.png. One that
  // cannot be resolved becomes an empty string.
  const image = metas.get('og:image');
  return {
    url: url.href,
    title: title.trim().slice(0, 200),
    description: (metas.get('og:description') ?? metas.get('description') ?? '').trim().slice(0, 500),
    image: image && URL.canParse(image, url) ? new URL(image, url).href : '',
  };
}

function attribute(tag: string, name: string): string | undefined {
  // The space required before the name keeps content from matching inside data-content. Values
  // without quotes are not read.
  const [, quoted, single] = new RegExp(`\\s${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`, 'i').exec(tag) ?? [];
  const value = quoted ?? single;
  return value === undefined ? undefined : decode(value);
}

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' };

/**
 * Goes over the text once, so &amp;lt; becomes &lt; and is not decoded further. Unknown names stay
 * as they are.
 */
const decode = (text: string): string =>
  text.replace(/&(?:#(\d+)|#x([0-9a-f]+)|(\w+));/gi, (whole, decimal, hex, name) => {
    if (name) return ENTITIES[(name as string).toLowerCase()] ?? whole;
    const code = decimal ? Number(decimal) : parseInt(hex as string, 16);
    // String.fromCodePoint throws above 0x10ffff, so such numbers are dropped, as is zero.
    return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : '';
  });
