/** How the built client is delivered, by the local server and by the desktop shell alike. */

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.pdf': 'application/pdf',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
  '.mp3': 'audio/mpeg',
  '.ogg': 'audio/ogg',
  '.txt': 'text/plain; charset=utf-8',
  '.map': 'application/json',
};
/** Scripts, styles and fonts of the build: their names change with their content. */
const HASHED = /^\/[\w-]+-[\w-]{8}\.(?:js|css)$|-[A-Z0-9]{8}\.\w+$/;
/** In the address of the assets that every start needs: it changes with their content. */
const BUILD_STAMP = /[?&]build=\w/;

/** It brings its own policy. The header adds what a page cannot say itself: it never has this origin. */
const PDF_PAGE = '/assets/html/pdf-viewer/index.html';
const PDF_PAGE_POLICY = "sandbox allow-scripts; frame-ancestors 'self'";

export const mediaTypeOf = (extension: string): string => TYPES[extension] ?? 'application/octet-stream';

export const cacheControlOf = (path: string, query = ''): string =>
  HASHED.test(path) || (path.startsWith('/assets/') && BUILD_STAMP.test(query))
    ? 'public, max-age=31536000, immutable'
    : 'no-cache';

/** The content policy of any page but the client's own. */
export const assetPolicy = (path: string): string => (path === PDF_PAGE ? PDF_PAGE_POLICY : contentPolicy());

/** The client's page with its settings, which spares a request, and its content policy. Each answer gets a new nonce. */
export function indexPage(built: string, nonce: string, settings: Record<string, unknown>) {
  const json = JSON.stringify(settings).replaceAll('<', '\\u003c');
  const html = built
    .replace('</head>', () => `<script type="application/json" id="page-settings">${json}</script></head>`)
    .replace('<app-root', `<app-root ngCspNonce="${nonce}"`)
    // A reload on an inner route would look for the scripts beside that route.
    .replace('<base href="./"', '<base href="/"');
  return { html, policy: contentPolicy(nonce, whiteboardOrigins(settings)) };
}

/** The only outside pages that the client may show in a frame. */
function whiteboardOrigins({ collaboardUrl, collaboardHosts = '' }: Record<string, unknown>): string[] {
  const addresses = `${String(collaboardUrl)} ${String(collaboardHosts)}`.split(/\s+/);
  return addresses.filter((address) => URL.canParse(address)).map((address) => new URL(address).origin);
}

/**
 * Only the client's own scripts run, and only its named policies turn text into markup or script addresses.
 * Connections stay open to other hosts, because people may enter the address of their own server.
 */
function contentPolicy(nonce?: string, framed: readonly string[] = []): string {
  const local = 'http://localhost:* http://127.0.0.1:*';
  return [
    "default-src 'none'",
    "script-src 'self' 'wasm-unsafe-eval'",
    "worker-src 'self' blob:",
    `style-src 'self'${nonce ? ` 'nonce-${nonce}'` : ''}`,
    `connect-src 'self' https: wss: ${local} ws://localhost:* ws://127.0.0.1:*`,
    `img-src 'self' data: blob: https: ${local}`,
    `media-src 'self' data: blob: https: ${local}`,
    "font-src 'self' data:",
    ["frame-src 'self' blob:", ...framed].join(' '),
    "manifest-src 'self'",
    "base-uri 'self'",
    "form-action 'self'",
    "frame-ancestors 'self'",
    "require-trusted-types-for 'script'",
    'trusted-types angular angular#bundler default',
  ].join('; ');
}
