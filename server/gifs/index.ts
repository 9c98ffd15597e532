// Stands in for the outside GIF service, so that the demo works without the internet.
import type { Domain, RawRequest } from '../kernel/domain';
import { originOf, respond } from '../kernel/http';
import { demoGifs } from './animations';

const BASE = '/gif-service';
/** Guards nothing: it only shows whether a client sends the key from its settings. */
const API_KEY = 'DemoKeyOfTheLocalGifService00000';
const LARGEST_PAGE = 50;

/**
 * Points clients at this same server, under the prefix that the routes below answer.
 */
export const gifSettings = (origin: string) => ({ gifHost: origin + BASE, gifApiKey: API_KEY });

function answerList({ request, response }: RawRequest): void {
  const origin = originOf(request);
  const query = new URL(request.url ?? '', 'http://localhost').searchParams;
  if (query.get('api_key') !== API_KEY) return respond(response, 401, 'text/plain', 'Unauthorized');
  // An absent or empty query becomes one empty word, which every slug includes, so trending lists
  // everything. Several words must all occur, in any order: "heart red" finds `red-beating-heart`.
  const words = (query.get('q') ?? '').toLowerCase().split(/\s+/);
  // Text that is not a number counts as 0, as does a negative offset.
  const offset = Math.max(0, Number(query.get('offset')) || 0);
  // A missing, zero or unreadable limit means 25.
  const limit = Math.min(Number(query.get('limit')) || 25, LARGEST_PAGE);
  const data = demoGifs
    .filter(({ slug }) => words.every((word) => slug.includes(word)))
    .slice(offset, offset + limit)
    .map(({ slug, width, height }) => {
      // Both sizes that a client may pick are the same picture, with width and height given as
      // text.
      const rendition = { url: `${origin}${BASE}/media/${slug}.gif`, width: `${width}`, height: `${height}` };
      return { id: slug, slug, images: { preview_gif: rendition, downsized_large: rendition } };
    });
  respond(response, 200, 'application/json', JSON.stringify({ data }));
}

function answerPicture({ path, response }: RawRequest): void {
  // The route matches everything below `/media/`, so the exact name is checked here and unknown
  // ones get a 404.
  const gif = demoGifs.find(({ slug }) => path === `${BASE}/media/${slug}.gif`);
  if (!gif) return respond(response, 404, 'text/plain', 'Not found');
  response
    .writeHead(200, { 'Content-Type': 'image/gif', 'Cache-Control': 'max-age=3600' })
    .end(gif.content());
}

export const domain: Domain = {
  routes: [
    { method: 'GET', path: `${BASE}/v1/gifs/trending`, answer: (_, request) => answerList(request) },
    { method: 'GET', path: `${BASE}/v1/gifs/search`, answer: (_, request) => answerList(request) },
    { method: 'GET', path: `${BASE}/media/`, answer: (_, request) => answerPicture(request) },
  ],
};
