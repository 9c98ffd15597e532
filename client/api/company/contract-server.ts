import { settings } from '@core/environment/settings';

/** Contracts and terms lie with a service of their own. It is sent the session's key, and so asked over HTTPS alone. */
export function contractServer(): { baseUrl: string } {
  const { contractServiceBaseUrl: address } = settings();
  return { baseUrl: address.startsWith('https://') ? address : '' };
}
