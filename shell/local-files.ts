import { randomBytes } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { extname, join, sep } from 'node:path';
import { assetPolicy, cacheControlOf, indexPage, mediaTypeOf } from '@base/page-delivery';
import type { ShellSettings } from './edition';
import type { LocalFile } from './runtime/desktop-runtime';

/** Under this path lie the shell's own pages; all else is the built client. */
export const SHELL_PAGES = '/shell/windows/';

/** Answers the requests to the local origin as the organisation's server would, given their encoded path. */
export function serveLocalFiles(appFolder: string, settings: ShellSettings) {
  return async (path: string): Promise<LocalFile> => {
    if (path === '/settings.json') return answer(path, JSON.stringify(settings));
    const name = path === '/' ? '/index.html' : path;
    const body = await read(appFolder, name).catch(() => undefined);
    if (!body) return { status: 404, headers: {}, body: '' };
    if (name !== '/index.html')
      return answer(name, body, extname(name) === '.html' ? assetPolicy(name) : undefined);
    const { html, policy } = indexPage(body.toString('utf8'), randomBytes(16).toString('base64'), settings);
    return answer(name, html, policy);
  };
}

async function read(appFolder: string, path: string): Promise<Buffer | undefined> {
  const isOwn = path.startsWith(SHELL_PAGES);
  const root = join(appFolder, isOwn ? 'shell/windows' : 'client');
  const file = join(root, decodeURIComponent(isOwn ? path.slice(SHELL_PAGES.length) : path));
  return file.startsWith(root + sep) ? readFile(file) : undefined;
}

const answer = (path: string, body: LocalFile['body'], policy?: string): LocalFile => ({
  status: 200,
  headers: {
    'Content-Type': mediaTypeOf(extname(path)),
    'Cache-Control': cacheControlOf(path),
    'X-Content-Type-Options': 'nosniff',
    // The sandboxed page that shows documents has no origin of its own.
    ...(path.startsWith('/assets/pdf/') && { 'Access-Control-Allow-Origin': '*' }),
    ...(policy && { 'Content-Security-Policy': policy }),
  },
  body,
});
