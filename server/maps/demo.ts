import type { Demo } from '../demo/demo';
import { unixNow } from '../kernel/clock';
import { TILE_PATH } from './tiles';

const SHIFT_SECONDS = 8 * 3600;

/** Messages of the field service's history that carry a location, by their text. */
const PLACES: [text: string, latitude: string, longitude: string, isLive?: boolean][] = [
  ['Cable fault at 340 m, exactly where the old joint is.', '54.4712', '9.8391'],
  ['Ferry landing is bright again. The harbour master sends cake.', '54.4745', '9.8477'],
  ['Elmbrook: gate is open, I am inside. Out again at eleven.', '54.4688', '9.8342', true],
];

/** Gives every organisation this server as its map server, and the field service some places to look at. */
export function addDemoMaps({ state }: Demo): void {
  const styles = [
    { path: 'streets', name: 'Streets' },
    { path: 'night', name: 'Night' },
  ];
  for (const company of state.companies.all())
    state.companies.update(company, {
      maps: [{ id: company.id, type: 'tile', protocol: '', server: TILE_PATH, styles }],
    });

  for (const [text, latitude, longitude, isLive] of PLACES) {
    const message = state.messages.find((one) => one.text === text)!;
    state.messages.update(message, {
      type: isLive ? 'livelocation' : 'location',
      location: {
        latitude,
        longitude,
        encrypted: false,
        iv: null,
        last_update: Math.round(message.time),
        live_until: isLive ? unixNow() + SHIFT_SECONDS : null,
        end: null,
      },
    });
  }
}
