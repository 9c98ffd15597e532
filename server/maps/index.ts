import type { Domain, RawRoute } from '../kernel/domain';
import { path } from '../kernel/path';
import { addDemoMaps } from './demo';
import { STILL_PATH, TILE_PATH, drawStill, drawTile } from './tiles';

/** A connection within one network does not tell where it comes from, so everybody is at the head office. */
path('/location/get', {}, () => ({
  location: { latitude: '54.4731', longitude: '9.8372', city: 'Norrvik', time_zone: 'Europe/Berlin' },
}));

/** Open to everybody, like any map server: the pictures hold nothing of an organisation. */
const pictures = (base: string, draw: (path: string) => Buffer | undefined): RawRoute => ({
  method: 'GET',
  path: `${base}/`,
  answer(_api, { path, response }) {
    const picture = draw(path);
    if (!picture) return void response.writeHead(404).end();
    response.writeHead(200, { 'Content-Type': 'image/png', 'Cache-Control': 'public, max-age=86400' });
    response.end(picture);
  },
});

export const domain: Domain = {
  demo: addDemoMaps,
  routes: [pictures(TILE_PATH, drawTile), pictures(STILL_PATH, drawStill)],
};
