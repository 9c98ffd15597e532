import type { Domain } from '../kernel/domain';
import { path } from '../kernel/path';
import { addDemoMaps } from './demo';
import { TILE_PATH, drawTile } from './tiles';

/** A connection within one network does not tell where it comes from, so everybody is at the head office. */
path('/location/get', {}, () => ({
  location: { latitude: '54.4731', longitude: '9.8372', city: 'Norrvik', time_zone: 'Europe/Berlin' },
}));

export const domain: Domain = {
  demo: addDemoMaps,
  routes: [
    {
      method: 'GET',
      path: `${TILE_PATH}/`,
      // Open to everybody, like any tile server: the pictures hold nothing of an organisation.
      answer(_api, { path, response }) {
        const tile = drawTile(path);
        if (!tile) return void response.writeHead(404).end();
        response.writeHead(200, { 'Content-Type': 'image/png', 'Cache-Control': 'public, max-age=86400' });
        response.end(tile);
      },
    },
  ],
};
