/*
 * Answers requests for a built web client from a folder on disk. The path decides between the
 * settings as JSON, the index page and a plain file, and the latter two come through one loader
 * that keeps file contents in memory until their modification time changes. The index page is put
 * together anew for each answer, with a fresh nonce and the current settings, while other files go
 * out with caching headers and, where it suits, compressed. The compressed forms are kept beside
 * the plain bytes they were made from.
 */
import { randomBytes } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { extname, join, normalize, sep } from 'node:path';
import { assetPolicy, cacheControlOf, indexPage, mediaTypeOf } from '../client/base/page-delivery';
import { gifSettings } from './gifs';
import { acceptedEncoding, compress, type Encoding } from './kernel/compression';
import { originOf, respond } from './kernel/http';
import type { ServerKeys } from './kernel/server-keys';
import { STILL_STYLE } from './maps/tiles';
import { standInSettings } from './whiteboard/stand-in';

/**
 * Files with other extensions, such as .png, go out as they are, whatever encodings the browser
 * accepts.
 */
const COMPRESSIBLE = new Set(['.html', '.js', '.mjs', '.css', '.json', '.svg', '.wasm', '.txt', '.map']);

/** Values for the client's settings file, besides this server's own addresses. */
export interface PageSettings {
  edition?: string;
  developerFlags?: readonly string[];
  [name: string]: unknown;
}

interface Asset {
  /**
   * Modification time in milliseconds, which tells whether the kept bytes are still current and
   * forms half of the ETag.
   */
  modified: number;
  plain: Buffer;
  /** Made when first asked for, then kept. */
  packed: Map<Encoding, Promise<Buffer>>;
}

/** Serves the built client, its settings file and the headers that keep foreign code out. */
export class Page {
  /**
   * Keyed by the normalized full path, and filled only after a file was read successfully.
   */
  private readonly assets = new Map<string, Asset>();

  constructor(
    private readonly folder: string,
    private readonly keys: ServerKeys,
    private readonly overrides: PageSettings = {},
  ) {}

  /**
   * Expects the path without its query; the cache rule takes the query from request.url instead.
   */
  async answer(path: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (path === '/settings.json')
      return respond(response, 200, mediaTypeOf('.json'), JSON.stringify(this.settings(request)));
    // A path without an extension counts as a route within the client: /chats gets the index page,
    // /main.js is looked up as a file.
    const file = extname(path) ? path : '/index.html';
    const asset = await this.load(file);
    // Browsers ask for it on their own.
    if (!asset && file === '/favicon.ico') return void response.writeHead(204).end();
    if (!asset) {
      const hint = file === '/index.html' ? 'The client is not built yet: npm run build' : 'Not found';
      return respond(response, 404, mediaTypeOf('.txt'), hint);
    }
    if (file === '/index.html') return this.answerIndex(asset, request, response);
    await this.answerAsset(file, asset, request, response);
  }

  /** The client talks to the address under which it was opened. */
  private settings(request: IncomingMessage): PageSettings {
    const origin = originOf(request);
    // Later entries win, so the overrides can replace any value above them, addresses included.
    // With an edition set, the title is undefined and JSON.stringify drops it, unless the
    // overrides bring their own.
    return {
      apiBaseUrl: origin,
      pushUrl: origin,
      contractServiceBaseUrl: origin,
      ...gifSettings(origin),
      mapStyle: STILL_STYLE,
      serverPublicKey: this.keys.publicKeyPem,
      ...standInSettings(request.socket.localPort),
      // Other editions have names of their own.
      title: this.overrides.edition ? undefined : 'Tolvarin',
      ...this.overrides,
    };
  }

  private answerIndex({ plain }: Asset, request: IncomingMessage, response: ServerResponse): void {
    // Drawn for each answer and handed over once, so that the page and its policy header carry the
    // same value.
    const nonce = randomBytes(16).toString('base64');
    const { html, policy } = indexPage(plain.toString('utf8'), nonce, this.settings(request));
    response.setHeader('Content-Security-Policy', policy);
    respond(response, 200, mediaTypeOf('.html'), html);
  }

  private async answerAsset(
    file: string,
    asset: Asset,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    const extension = extname(file);
    // Time and length in base 36: a file of 500 bytes modified at 1000 gets "rs-dw". A change in
    // either gives a new tag.
    const etag = `"${asset.modified.toString(36)}-${asset.plain.length.toString(36)}"`;
    response.setHeader('ETag', etag);
    response.setHeader('Vary', 'Accept-Encoding');
    response.setHeader('Cache-Control', cacheControlOf(file, request.url));
    if (extension === '.html') response.setHeader('Content-Security-Policy', assetPolicy(file));
    // Stands after the headers, so that a 304 carries them too, and before the compression, which
    // a match then spares.
    if (request.headers['if-none-match'] === etag) return void response.writeHead(304).end();

    const encoding = COMPRESSIBLE.has(extension) ? acceptedEncoding(request) : undefined;
    const body = encoding ? await pack(asset, encoding) : asset.plain;
    if (encoding) response.setHeader('Content-Encoding', encoding);
    response.writeHead(200, {
      'Content-Type': mediaTypeOf(extension),
      'Content-Length': body.length,
    });
    // HEAD gets the same headers as GET, with the length of the body that is left out.
    response.end(request.method === 'HEAD' ? undefined : body);
  }

  /** Keeps files in memory, and reads them again after a new build. */
  private async load(file: string): Promise<Asset | undefined> {
    const path = normalize(join(this.folder, file));
    // The separator at the end matters: without it, a sibling folder such as client-old would pass
    // as lying within client.
    if (!path.startsWith(normalize(this.folder) + sep) || path.includes('\0')) return undefined;
    // Asked on every request, even for kept files, since this is how a new build is noticed. A
    // missing file ends as undefined, which becomes a 404.
    const { mtimeMs } = await stat(path).catch(() => ({ mtimeMs: undefined }));
    if (mtimeMs === undefined) return undefined;
    const known = this.assets.get(path);
    if (known?.modified === mtimeMs) return known;
    // Reading a directory fails and counts as not found, while an empty file still gives a Buffer
    // and is served.
    const plain = await readFile(path).catch(() => undefined);
    if (!plain) return undefined;
    // Starts with no compressed forms, so those of the former contents go away with the entry it
    // replaces.
    const asset: Asset = { modified: mtimeMs, plain, packed: new Map() };
    this.assets.set(path, asset);
    return asset;
  }
}

function pack(asset: Asset, encoding: Encoding): Promise<Buffer> {
  let packed = asset.packed.get(encoding);
  if (!packed) {
    // Quality 5 costs a tenth of the time of the best and a few per cent in size.
    packed = compress(asset.plain, encoding, 5);
    // Keeps the promise rather than its result, so requests that arrive during the compression
    // share the one run.
    asset.packed.set(encoding, packed);
  }
  return packed;
}
