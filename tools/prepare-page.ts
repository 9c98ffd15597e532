import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** What every start needs of assets/, besides the texts. The client names these files through `startAssetUrl`. */
const START_ASSETS = [
  'start.js',
  'images/logo_horizontal.svg',
  'images/logo_horizontal_dm.svg',
  'sprites/svg/sprite.symbol.svg',
];

/**
 * Spares the start round trips: the built page in `folder` names what its script would ask for next, and gives the
 * start's assets an address that changes with their content, so that browsers keep them.
 *
 * A browser has six connections to a server. The page's own files fill them; a seventh would wait for a round trip.
 */
export function preparePage(folder: string): void {
  const read = (path: string) => readFileSync(join(folder, 'assets', path));
  const texts = readdirSync(join(folder, 'assets/i18n')).map((name) => `i18n/${name}`);
  const hash = createHash('sha256');
  for (const path of [...START_ASSETS, ...texts]) hash.update(read(path));
  const { version } = JSON.parse(readFileSync('package.json', 'utf8')) as { version: string };
  const query = `version=${version}&amp;build=${hash.digest('hex').slice(0, 12)}`;
  const script = (stage: string) => readdirSync(folder).find((name) => name.startsWith(`${stage}-`))!;

  const page = join(folder, 'index.html');
  let html = readFileSync(page, 'utf8');
  for (const path of START_ASSETS) html = html.replace(`assets/${path}"`, `assets/${path}?${query}"`);
  const head = [
    `<meta name="asset-query" content="${query}">`,
    `<link rel="preload" as="script" href="${script('main')}">`,
    `<link rel="preload" as="script" href="${script('common')}">`,
    // Every other language falls back on English.
    `<link rel="preload" as="fetch" crossorigin href="assets/i18n/en.json?${query}">`,
  ];
  const icon = `data:image/svg+xml,${encodeURIComponent(read('images/mark.svg').toString())}`;
  html = html
    .replace('assets/images/mark.svg', icon)
    .replace(
      '<script src="assets/start.js',
      `<script data-signed-in="${script('signed-in')}" src="assets/start.js`,
    )
    .replace('</head>', `${head.join('')}</head>`);
  writeFileSync(page, html);
}
