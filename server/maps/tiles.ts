import { encodePng } from './png';

// An invented town that repeats all over the world, so that the demo has maps without internet.

export const TILE_PATH = '/map-tiles';
export const STILL_PATH = '/maps';
/** The page's setting for organisations without a map server: an account of the map service, and a style. */
export const STILL_STYLE = 'local/streets';
/** Twice the size at which a tile is shown, which smooths its edges. */
const SIZE = 512;
const MAX_ZOOM = 24;
const MAX_STILL_SIDE = 512;
const PIN_RADIUS = 9;
/** Lengths below are in pixels at this zoom. */
const TOWN_ZOOM = 16;
const BLOCK = { width: 190, height: 130 };
const TILT = 0.22;
const [COS, SIN] = [Math.cos(TILT), Math.sin(TILT)];

const [LAND, STREET, MAIN_ROAD, BUILDING, PARK, WATER, PIN] = [0, 1, 2, 3, 4, 5, 6];
const PALETTES = new Map([
  ['streets', ['eeece3', 'ffffff', 'fbe6b8', 'dcd7cb', 'cfe0c3', 'b7d0e0']],
  ['night', ['262b35', '3a414f', '5c5744', '2f3541', '27382f', '1c2c3e']],
]);

/** The picture at an address such as "/map-tiles/streets/16/34600/20900.png". */
export function drawTile(path: string): Buffer | undefined {
  const [, style, ...numbers] =
    /^\/(\w+)\/(\d+)\/(\d+)\/(\d+)\.png$/.exec(path.slice(TILE_PATH.length)) ?? [];
  const [zoom, column, row] = numbers.map(Number);
  const palette = PALETTES.get(style);
  if (!palette || zoom > MAX_ZOOM || Math.max(column, row) >= 2 ** zoom) return undefined;
  const step = (256 / SIZE) * scaleAt(zoom);
  return encodePng({ width: SIZE, height: SIZE }, palette, (x, y) =>
    groundAt((column * SIZE + x) * step, (row * SIZE + y) * step),
  );
}

/**
 * The picture at an address such as "/maps/local/streets/static/pin-s+6d95c7(9.8,54.4)/9.8,54.4,15/336x250". The pin
 * stands in its middle.
 */
export function drawStill(path: string): Buffer | undefined {
  const [, style, pinColour, ...numbers] =
    /^\/\w+\/(\w+)\/static\/pin-s\+([\da-f]{6})\([^/]*\)\/([^/,]+),([^/,]+),(\d+)\/(\d+)x(\d+)$/.exec(
      path.slice(STILL_PATH.length),
    ) ?? [];
  const [longitude, latitude, zoom, width, height] = numbers.map(Number);
  const palette = PALETTES.get(style);
  const isPlace = Math.abs(longitude) <= 180 && Math.abs(latitude) <= 85;
  const fits = [width, height].every((side) => side > 0 && side <= MAX_STILL_SIDE);
  if (!palette || !isPlace || !fits || zoom > MAX_ZOOM) return undefined;
  // The projection of the tiles, so that both show the same streets.
  const world = 256 * 2 ** zoom;
  const middleX = world * (0.5 + longitude / 360);
  const middleY = world * (0.5 - Math.asinh(Math.tan((latitude * Math.PI) / 180)) / (2 * Math.PI));
  const step = scaleAt(zoom);
  return encodePng({ width, height }, [...palette, pinColour], (x, y) => {
    const [right, down] = [x - width / 2, y - height / 2];
    const toPin = Math.hypot(right, down);
    if (toPin < PIN_RADIUS + 3) return toPin < PIN_RADIUS ? PIN : STREET;
    return groundAt((middleX + right) * step, (middleY + down) * step);
  });
}

/** From far away the streets would be noise, so the town is drawn larger there. */
const scaleAt = (zoom: number): number => 2 ** Math.min(TOWN_ZOOM - zoom, 2);

function groundAt(x: number, y: number): number {
  const [along, across] = [x * COS - y * SIN, x * SIN + y * COS];
  const [column, row] = [Math.floor(along / BLOCK.width), Math.floor(across / BLOCK.height)];
  const [inX, inY] = [along - column * BLOCK.width, across - row * BLOCK.height];
  if (row % 4 === 0 && inY < 13) return MAIN_ROAD;
  const toRiver = Math.abs(((x + 1000 + 130 * Math.sin(y / 210)) % 1300) - 650);
  if (toRiver < 44) return WATER;
  if (toRiver < 62) return PARK;
  if (inX < 8 || inY < 8) return STREET;
  if (scatter(column, row) < 0.16) return PARK;
  const [lotX, lotY] = [(inX - 14) / 57, (inY - 16) / 55];
  const isOnLot = lotX > 0 && lotX < 3 && lotY > 0 && lotY < 2 && toRiver > 72;
  const size = scatter(column * 3 + Math.floor(lotX), row * 2 + Math.floor(lotY));
  return isOnLot && size > 0.2 && lotX % 1 > 0.14 && lotY % 1 > 0.5 - size * 0.4 ? BUILDING : LAND;
}

/** A number from 0 to 1 that looks random and is the same for the same cell. */
function scatter(column: number, row: number): number {
  const mixed = Math.imul(column, 0x2c1b3c6d) ^ Math.imul(row, 0x297a2d39);
  return (Math.imul(mixed ^ (mixed >>> 15), 0x85ebca6b) >>> 0) / 2 ** 32;
}
