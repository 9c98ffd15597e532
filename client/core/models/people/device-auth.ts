import type { AuthRequestJson, DeviceAuthRequestJson } from '@base/protocol/people';
import { Device } from './device';
import { GeoLocation } from '../chats/geo-location';
import { flag, integer, model, modelOf, text } from '../reading';
export { AuthRequestType } from '@base/protocol/states';

export class AuthRequestResponse extends modelOf<AuthRequestJson>()({
  /** false while the server takes no further request */
  success: flag,
  /** names the request; is in the QR code */
  authSecret: text,
  /** unix seconds */
  rateLimitUntil: ['ratelimit_until', integer],
}) {}

/** A device that waits for another one of its user to let it in. */
export class DeviceAuthRequest extends modelOf<DeviceAuthRequestJson>()({
  deviceWantingAuth: (sent) => new Device().deserialize(sent),
  ipGeolocation: (sent) => model(GeoLocation, sent),
  /** JWK text */
  devicePublicKey: text,
}) {}
