import type { RateLimitsJson, ServerConfigJson } from '@base/protocol/server';
import { flag, integerOr, listOfValues, text, type Loose } from '../reading';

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

export class ServerConfig {
  baseUrl = '';
  pushUrl = '';
  webappPath = '';
  /** the relay server for calls */
  voip: { urls: string[]; username: string; credential: string } | null = null;
  externalPushServices = false;
  listActivatedUsersOnly = false;
  supportedAuthMethods: LoginType[] = Object.values(LoginType);
  mxServerName = '';
  serverRateLimits = new ServerRateLimits();

  deserialize(json: Loose<ServerConfigJson>): this {
    if (!json) return this;
    this.baseUrl = text(json.base_url);
    this.pushUrl = text(json.push_url);
    this.webappPath = text(json.webapp_path);
    const relay = json.voip && `${json.voip.stun_turn_url}:${json.voip.port}`;
    this.voip = relay
      ? {
          urls: [relay, `${relay}?transport=tcp`],
          username: json.voip.username,
          credential: json.voip.password,
        }
      : null;
    this.externalPushServices = flag(json.external_push_services);
    this.listActivatedUsersOnly = flag(json.list_activated_users_only);
    this.supportedAuthMethods = json.supported_auth_methods
      ? listOfValues(json.supported_auth_methods)
      : Object.values(LoginType);
    this.mxServerName = text(json.mx_server_name);
    this.serverRateLimits = new ServerRateLimits().deserialize(json.sync_rate_limits);
    return this;
  }
}
