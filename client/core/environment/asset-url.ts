import { packageInfo } from './package-info';

/**
 * The address of a file that every start needs. The build writes the query into the page: it changes with the content
 * of these files (listed in tools/prepare-page.ts), so a browser may keep them without asking again.
 */
export function startAssetUrl(path: string): string {
  const built = document.querySelector<HTMLMetaElement>('meta[name="asset-query"]');
  return `./assets/${path}?${built?.content ?? `version=${packageInfo.version}`}`;
}
