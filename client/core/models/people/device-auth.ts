import type { AuthRequestJson, DeviceAuthRequestJson } from '@base/protocol/people';
import { Device } from './device';
import { GeoLocation } from '../chats/geo-location';
import { flag, integer, model, text, type Loose } from '../reading';
export { AuthRequestType } from '@base/protocol/states';

export class AuthRequestResponse {
  /** false while the server takes no further request */
  success = false;
  /** names the request; is in the QR code */
  authSecret = '';
  /** unix seconds */
  rateLimitUntil: number | null = null;

  deserialize(json: Loose<AuthRequestJson>): this {
    this.success = flag(json.success);
    this.authSecret = text(json.auth_secret);
    this.rateLimitUntil = integer(json.ratelimit_until);
    return this;
  }
}

/** A device that waits for another one of its user to let it in. */
export class DeviceAuthRequest {
  deviceWantingAuth = new Device();
  ipGeolocation: GeoLocation | null = null;
  /** JWK text */
  devicePublicKey = '';

  deserialize(json: Loose<DeviceAuthRequestJson>): this {
    this.deviceWantingAuth = new Device().deserialize(json.device_wanting_auth);
    this.ipGeolocation = model(GeoLocation, json.ip_geolocation);
    this.devicePublicKey = text(json.device_public_key);
    return this;
  }
}
