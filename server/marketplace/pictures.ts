/*
 * Builds the addresses of the tools' pictures and answers them with SVG composed on request.
 * Addresses and answers share `PICTURE_PATH` and the form id, slash, then "icon" or a slide's
 * index, so both sides must change together.
 */
import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import type { RawRequest } from '../kernel/domain';
import { respond } from '../kernel/http';
import { catalogue, type Tool } from './catalogue';

export const PICTURE_PATH = '/marketplace-pictures/';

/**
 * Finds files of an installed package from within an ES module, wherever the package is installed.
 */
const { resolve } = createRequire(import.meta.url);

export const iconAddress = (origin: string, { id }: Tool): string => `${origin}${PICTURE_PATH}${id}/icon`;
export const slideAddresses = (origin: string, { id, slides }: Tool): string[] =>
  slides.map((_, index) => `${origin}${PICTURE_PATH}${id}/${index}`);

/** Draws a tool's icon, or one of its slides, from the icon set. */
export async function answerToolPicture({ path, response }: RawRequest): Promise<void> {
  // "/marketplace-pictures/9/1" gives tool 9 and its second slide. An unknown id or an index
  // beyond the slides leads to the 404 below.
  const [id, which] = path.slice(PICTURE_PATH.length).split('/');
  const tool = catalogue.find((one) => one.id === Number(id));
  const symbols = which === 'icon' ? tool && [tool.icon] : tool?.slides[Number(which)];
  if (!tool || !symbols) return respond(response, 404, 'text/plain', 'Not found');
  const [width, height] = which === 'icon' ? [448, 448] : [2100, 730];
  const drawings = await Promise.all(
    symbols.map(async (name, index) => {
      const file = await readFile(resolve(`@phosphor-icons/core/regular/${name}.svg`), 'utf8');
      // Centres the row, with 440 between neighbours: three symbols on a slide start at 482, 922
      // and 1362, and a lone icon at 96.
      const x = width / 2 - 128 + (index - (symbols.length - 1) / 2) * 440;
      return file.replace('<svg ', `<svg x="${x}" y="${height / 2 - 128}" width="256" height="256" `);
    }),
  );
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" color="#fff"><rect width="100%" height="100%" fill="${tool.colour}"/>${drawings.join('')}</svg>`;
  respond(response, 200, 'image/svg+xml', svg);
}
