import { sleep } from '@base/sleep';
import { startAssetUrl } from '@core/environment/asset-url';

const RETRY_MS = 2000;

/** Keeps the ids of the symbols apart from those of form fields and headings. */
export const symbolId = (name: string): string => `icon-${name}`;

/**
 * Puts the drawings of all icons into the page, trying until it has them. An icon that named the sprite's file would
 * have the browser ask the server each time it is drawn, and stay blank without one.
 */
export async function loadIconSprite(): Promise<void> {
  let sprite: SVGSVGElement | null;
  while (!(sprite = await fetchSprite().catch(() => null))) await sleep(RETRY_MS);
  for (const symbol of sprite.children) symbol.id = symbolId(symbol.id);
  sprite.style.display = 'none';
  document.body.append(sprite);
}

async function fetchSprite(): Promise<SVGSVGElement | null> {
  const answer = await fetch(startAssetUrl('sprites/svg/sprite.symbol.svg'));
  if (!answer.ok) return null;
  return new DOMParser()
    .parseFromString(await answer.text(), 'image/svg+xml')
    .querySelector<SVGSVGElement>('svg:root');
}
