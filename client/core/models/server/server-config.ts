/*
 * Reads the server's description of itself: its addresses, login methods, call relay and the pace
 * allowed for synchronisation. ServerConfig passes each sent field to one reader, and the relay
 * and the rate limits have readers of their own that turn nested records into what the client
 * uses. The readers also run with no value when a config is constructed, so each of them must cope
 * with that.
 */
import type { RateLimitsJson, ServerConfigJson } from '@base/protocol/server';
import { flag, integerOr, listOfValues, modelOf, text, type Loose } from '../reading';

export enum LoginType {
  Regular = 'regular',
  OAuth = 'oauth',
  Ldap = 'ldap',
  Email = 'email',
  Device = 'device',
  QRCode = 'qrcode',
  Totp = 'totp',
}

export interface RateLimit {
  /** requests at once */
  concurrency: number;
  requestsPerSecond: number;
}

/** How hard the background synchronisation may press the server. */
export class ServerRateLimits {
  chats: RateLimit = { concurrency: 2, requestsPerSecond: 4 };
  users: RateLimit = { concurrency: 1, requestsPerSecond: 2 };
  messages: RateLimit = { concurrency: 4, requestsPerSecond: 4 };
  files: RateLimit = { concurrency: 2, requestsPerSecond: 4 };

  deserialize(json: Loose<RateLimitsJson>): this {
    // Each number falls back by itself, and a sent 0 falls back too. Chats sent with a concurrency
    // of 3 alone end up with 3 at once and the default 4 per second.
    for (const entry of ['chats', 'users', 'messages', 'files'] as const) {
      const sent = json?.[entry];
      // A queue without one of its numbers would never run, so a missing one keeps its default.
      this[entry] = {
        concurrency: integerOr(sent?.concurrency, this[entry].concurrency),
        requestsPerSecond: integerOr(sent?.requests_per_second, this[entry].requestsPerSecond),
      };
    }
    return this;
  }
}

export class ServerConfig extends modelOf<ServerConfigJson>()({
  baseUrl: text,
  pushUrl: text,
  webappPath: text,
  /** the relay server for calls */
  voip: readRelay,
  externalPushServices: flag,
  listActivatedUsersOnly: flag,
  // No value means that all methods are offered. An empty list is a value, so it stays empty and
  // offers none.
  supportedAuthMethods: (sent) => (sent ? listOfValues<LoginType>(sent) : Object.values(LoginType)),
  mxServerName: text,
  serverRateLimits: ['sync_rate_limits', (sent) => new ServerRateLimits().deserialize(sent)],
}) {}

/**
 * Gives the relay in two forms, plain and over TCP: an address A with port 3478 becomes "A:3478"
 * and "A:3478?transport=tcp". Without a relay the result is null.
 */
function readRelay(sent: Loose<ServerConfigJson['voip']>) {
  if (!sent) return null;
  const relay = `${sent.stun_turn_url}:${sent.port}`;
  return {
    urls: [relay, `${relay}?transport=tcp`],
    username: sent.username as string,
    credential: sent.password as string,
  };
}
