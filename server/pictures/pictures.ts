import type { ServerResponse } from 'node:http';
import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';
import { randomToken } from '../people/create';
import type { Viewer } from '../people/views';

const MAX_BYTES = 4 * 1024 * 1024;
/** Known by their first bytes. SVG is not among them: it can carry scripts. */
const KINDS: [start: string, type: string][] = [
  ['89504e47', 'image/png'],
  ['ffd8ff', 'image/jpeg'],
  ['47494638', 'image/gif'],
  ['52494646', 'image/webp'],
];

/** Keeps an uploaded picture and returns the address that goes into a record. Accepts a data address too. */
export function storePicture(state: State, base64: string): string {
  const bytes = Buffer.from(base64.replace(/^data:[^,]*,/, ''), 'base64');
  if (bytes.length > MAX_BYTES) refuse('data_too_large', 'The picture is too large');
  const start = bytes.subarray(0, 4).toString('hex');
  const [, type] =
    KINDS.find(([known]) => start.startsWith(known)) ?? refuse('invalid_value', 'This is not a picture');
  const { id } = state.pictures.put({ id: randomToken(), type, base64: bytes.toString('base64') });
  return `/pictures/${id}`;
}

/** Our own drawings may be vector graphics; what people upload may not. */
export const storeDrawing = (state: State, svg: string, id = randomToken()): string =>
  `/pictures/${state.pictures.put({ id, type: 'image/svg+xml', base64: Buffer.from(svg).toString('base64') }).id}`;

/** A picture's full address: a client served elsewhere shows it too. */
export const pictureUrl = ({ push, origin }: Pick<Viewer, 'push' | 'origin'>, picture: string): string =>
  picture.startsWith('/') ? (origin ?? push.address) + picture : picture;

export const deletePicture = (state: State, address: string): boolean =>
  state.pictures.delete(address.replace('/pictures/', ''));

export function answerPicture(state: State, address: string, response: ServerResponse): void {
  const picture = state.pictures.get(address.replace('/pictures/', ''));
  if (!picture) return void response.writeHead(404).end();
  // Opened by itself, a drawing must not run anything either.
  response.setHeader('Content-Security-Policy', "default-src 'none'; style-src 'unsafe-inline'; sandbox");
  response.writeHead(200, {
    'Content-Type': picture.type,
    'Cache-Control': 'private, max-age=31536000, immutable',
  });
  response.end(Buffer.from(picture.base64, 'base64'));
}
