import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Demo } from '../demo/demo';
import type { Api } from './http';
import type { State } from './state';
import type { Store } from './store';

export interface RawRequest {
  /** The decoded path of the address, without its query. */
  path: string;
  request: IncomingMessage;
  response: ServerResponse;
}

/** A request outside the signed form protocol, such as a download. It checks the caller's rights itself. */
export interface RawRoute {
  method: 'GET' | 'POST';
  /** The whole path, or its beginning if this ends in a slash. */
  path: string;
  answer(api: Api, request: RawRequest): void | Promise<void>;
}

/** What one folder adds to the server, besides the paths that its files register when they are imported. */
export interface Domain {
  tables?(store: Store): Partial<State>;
  routes?: readonly RawRoute[];
  /** Adds sample data, after the demo's people, organisations and chats exist. */
  demo?(demo: Demo): void | Promise<void>;
}

export function createState(domains: readonly Domain[], store: Store): State {
  return Object.assign({}, ...domains.map((domain) => domain.tables?.(store))) as State;
}

export function findRoute(domains: readonly Domain[], method: string, path: string): RawRoute | undefined {
  return domains
    .flatMap((domain) => domain.routes ?? [])
    .filter((route) => route.method === (method === 'HEAD' ? 'GET' : method))
    .find((route) => (route.path.endsWith('/') ? path.startsWith(route.path) : path === route.path));
}
