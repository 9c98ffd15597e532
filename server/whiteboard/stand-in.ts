import type { RawRoute } from '../kernel/domain';
import { respond } from '../kernel/http';

// Two pages in place of the whiteboard service: its sign-in page, and a board to draw on that keeps nothing.

/** Browsers resolve every name under "localhost" to this machine, which gives the stand-in an origin of its own. */
export const standInOrigin = (port: number | string | undefined): string =>
  `http://collaboard.localhost:${port}`;

/** What the client's settings file says about the service. */
export function standInSettings(port: number | undefined) {
  const site = `${standInOrigin(port)}/authenticate/`;
  return { collaboardUrl: `${site}?redirect=%252Fprojects`, collaboardSiteEn: site, collaboardSiteDe: site };
}

const signIn = `
  <h1>Local whiteboard</h1>
  <p>This page stands in for the whiteboard service. <a href="/boards/sketch">Open a board</a></p>`;

const board = `
  <h1>Local whiteboard</h1>
  <p>Draw with the pointer. Nothing is saved.</p>
  <svg aria-hidden="true"><path d="" /></svg>
  <script>
    const line = document.querySelector('path');
    const draw = (command, { x, y }) => line.setAttribute('d', line.getAttribute('d') + command + x + ' ' + y);
    onpointerdown = (event) => draw('M', event);
    onpointermove = (event) => event.buttons && line.getAttribute('d') && draw('L', event);
  </script>`;

const pageOf = (content: string) => `<!doctype html>
<html lang="en">
<meta charset="utf-8" />
<title>Local whiteboard</title>
<style>
  body { margin: 24px; background: #fff radial-gradient(#c6c8ce 1px, #fff 1px) 0 0 / 24px 24px; color: #2f384e; font: 14px system-ui; }
  h1 { font-size: 18px; }
  svg { position: fixed; inset: 0; width: 100%; height: 100%; fill: none; stroke: #2f384e; stroke-width: 3; stroke-linecap: round; touch-action: none; user-select: none; }
</style>
<main>${content}</main>`;

export const standInRoutes = Object.entries({ '/authenticate/': signIn, '/boards/': board }).map(
  ([path, content]): RawRoute => ({
    method: 'GET',
    path,
    answer(_api, { response }) {
      // The pages also answer under the client's own host name, where their script must not reach its storage.
      response.setHeader('Content-Security-Policy', 'sandbox allow-scripts');
      respond(response, 200, 'text/html; charset=utf-8', pageOf(content));
    },
  }),
);
