/*
 * Reads a position, with its place names, times and user, from the server's record. A record
 * without both coordinates yields null instead of a half-filled object, so a caller has to use the
 * result of `deserialize`.
 */
import type { LocationJson } from '@base/protocol/messages';
import { flag, float, integerOr, text, type Loose } from '../reading';
import { User } from '../people/user';

/**
 * A plain truth test would also refuse the number 0, which is a real coordinate on the equator or
 * the prime meridian.
 */
const hasCoordinate = (value: unknown): boolean => value !== undefined && value !== null && value !== '';

/** A shared position, or the present point of a live one. Its coordinates are texts, as they may be encrypted. */
export class GeoLocation {
  latitude = '';
  longitude = '';
  encrypted = false;
  decrypted = false;
  iv = '';
  countryCode = '';
  countryName = '';
  regionCode = '';
  regionName = '';
  city = '';
  zipCode = '';
  timeZone = '';
  messageId: number | null = null;
  messageHash = '';
  verification = '';
  userId: number | null = null;
  user = new User();
  /** unix seconds, like the other times here */
  liveUntil: number | null = null;
  isLive = false;
  lastUpdate: number | null = null;
  time: number | null = null;
  start: number | null = null;
  end: number | null = null;

  deserialize(json: Loose<LocationJson>): this | null {
    // For a missing record the first test already fails, so `json.longitude` is not reached.
    // Nothing has been assigned at this point.
    if (!hasCoordinate(json?.latitude) || !hasCoordinate(json.longitude)) return null;
    // A number such as 52.5 becomes "52.5", while an encrypted text stays as it is.
    this.latitude = String(json.latitude);
    this.longitude = String(json.longitude);
    this.encrypted = flag(json.encrypted);
    // For a plain position `iv` keeps its earlier value, which is empty on a new object.
    if (this.encrypted) this.iv = text(json.iv);
    this.countryCode = text(json.country_code);
    this.countryName = text(json.country_name);
    this.regionCode = text(json.region_code);
    this.regionName = text(json.region_name);
    this.city = text(json.city);
    this.zipCode = text(json.zip_code);
    this.timeZone = text(json.time_zone);
    this.messageId = integerOr(json.message_id, null);
    this.messageHash = text(json.message_hash);
    this.verification = text(json.verification);
    this.userId = integerOr(json.user_id, null);
    this.user = new User().deserialize(json.user);
    this.liveUntil = float(json.live_until);
    this.isLive = flag(json.is_live);
    this.lastUpdate = float(json.last_update);
    this.time = float(json.time);
    this.start = float(json.start);
    this.end = float(json.end);
    return this;
  }
}
