/**
 * Draws the icon sprite from the map in icons.json (icon id to drawing of the icon set).
 * Run it with "npm run icons" after a change of the map or of the icon table.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

// eslint-disable-next-line project/layers -- the sprite holds what the kit's table names
import { IconBaseEnum, IconTable } from '../client/ui-kit/icon/icon-table.ts';

const here = dirname(fileURLToPath(import.meta.url));
const drawings = join(dirname(createRequire(import.meta.url).resolve('@phosphor-icons/core')), '../assets');
const names = JSON.parse(readFileSync(join(here, 'icons.json'), 'utf8')) as Record<string, string | null>;

/** The product's own mark: a bar over a comma. */
const bar = 'M8.500 4h23a5.500 5.500 0 0 1 0 11h-23a5.500 5.500 0 0 1 0-11z';
const comma =
  'M13.500 18.500h13v7.500c0 6.400-4.700 10.700-11.300 11.500-1.700.2-2.300-1.900-1-2.800 1-.8 1.400-2.500 1.400-4.500-1.300-.8-2.100-2.300-2.100-4.200z';
const outline = 'fill="none" stroke="currentColor" stroke-width="2.500" stroke-linejoin="round"';
const small = 'transform="translate(7 7) scale(.65)"';
const ring = 'M20 2.500a17.500 17.500 0 1 1-12.400 5.100';
const ownDrawings: Record<string, string> = {
  tolvarin: `<g ${outline}><path d="${bar}"/><path d="${comma}"/></g>`,
  tolvarin_filled: `<path d="${bar}" fill="var(--news)"/><path d="${comma}"/>`,
  tolvarinConnect: `<g ${outline} stroke-linecap="round"><path d="${ring}"/></g><path d="${bar}${comma}" ${small}/>`,
  tolvarinConnect_filled: `<g ${outline} stroke-linecap="round"><path d="${ring}"/></g><g ${small}><path d="${bar}" fill="var(--news)"/><path d="${comma}"/></g>`,
};

/** These have no second form, and are solid in their only one. */
const SOLID: string[] = [
  IconBaseEnum.CloudFolder,
  IconBaseEnum.SendMessage,
  IconBaseEnum.VoipCallAnswer,
  IconBaseEnum.VoipCallHangup,
  IconBaseEnum.PhoneEnd,
];

function symbol(id: string, drawing: string | null | undefined, form: 'regular' | 'fill'): string {
  const own = ownDrawings[id];
  if (own) return `<symbol id="${id}" viewBox="0 0 40 40">${own}</symbol>`;
  if (!drawing) throw new Error(`The icon "${id}" has no drawing`);
  const file = form === 'fill' ? `fill/${drawing}-fill.svg` : `regular/${drawing}.svg`;
  const content = readFileSync(join(drawings, file), 'utf8').replace(/^.*?<svg[^>]*>|<\/svg>\s*$/gs, '');
  return `<symbol id="${id}" viewBox="0 0 256 256">${content}</symbol>`;
}

const symbols = Object.values(IconBaseEnum).flatMap((id) => {
  const filledName = IconTable[id]?.filledName;
  return [
    symbol(id, names[id], SOLID.includes(id) ? 'fill' : 'regular'),
    ...(filledName ? [symbol(filledName, names[id], 'fill')] : []),
  ];
});

writeFileSync(
  join(here, '../assets/sprites/svg/sprite.symbol.svg'),
  `<svg xmlns="http://www.w3.org/2000/svg">\n${symbols.join('\n')}\n</svg>\n`,
);
console.log(`${symbols.length} symbols`);
