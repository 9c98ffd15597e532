import { settings } from '@core/environment/settings';

const PROTECTED = /^(https:\/\/|http:\/\/(localhost|127\.0\.0\.1)(:\d+)?(\/|$))/;

/**
 * Contracts and terms lie with a service of their own. It is sent the session's key, and so asked over HTTPS alone,
 * unless it runs on this machine.
 */
export function contractServer(): { baseUrl: string } {
  const { contractServiceBaseUrl: address } = settings();
  return { baseUrl: PROTECTED.test(address) ? address : '' };
}
