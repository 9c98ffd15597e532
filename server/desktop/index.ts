import type { Domain, RawRoute } from '../kernel/domain';
import { respond } from '../kernel/http';
import type { Store } from '../kernel/store';

/** A version of the desktop program. The one added last is the newest. */
export interface DesktopRelease {
  id: number;
  version: string;
  /** Where its installer lies. */
  url: string;
}

const tables = (store: Store) => ({ desktopReleases: store.table<DesktopRelease>('desktopReleases') });

declare module '../kernel/state' {
  interface State extends ReturnType<typeof tables> {}
}

const feed: RawRoute = {
  method: 'GET',
  path: '/desktop/update',
  answer({ state }, { request, response }) {
    const installed = new URL(request.url!, 'http://localhost').searchParams.get('version') ?? '';
    const newest = state.desktopReleases.all().at(-1);
    if (!newest || newest.version.localeCompare(installed, 'en', { numeric: true }) <= 0)
      return void response.writeHead(204).end();
    respond(response, 200, 'application/json', JSON.stringify({ name: newest.version, url: newest.url }));
  },
};

/** Anybody may send these, so nothing is kept of them. */
const reports = ['register', 'log', 'deleted'].map((name): RawRoute => ({
  method: 'POST',
  path: `/desktop/${name}`,
  answer: (_api, { response }) => void response.writeHead(204).end(),
}));

/** Stands in for the update server of the desktop program. */
export const domain: Domain = { tables, routes: [feed, ...reports] };
