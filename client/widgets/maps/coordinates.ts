import type { GeoLocation } from '@core/models/chats/message';

export type Coordinates = readonly [latitude: number, longitude: number];

/** Null for what cannot be put on a map: a location that is still encrypted, or numbers that name no place. */
export function coordinatesOf(location: GeoLocation | null | undefined): Coordinates | null {
  if (!location?.latitude || !location.longitude || (location.encrypted && !location.decrypted)) return null;
  const [latitude, longitude] = [Number(location.latitude), Number(location.longitude)];
  return Math.abs(latitude) <= 90 && Math.abs(longitude) <= 180 ? [latitude, longitude] : null;
}

export const isSamePlace = (a: Coordinates | null, b: Coordinates | null): boolean =>
  a?.[0] === b?.[0] && a?.[1] === b?.[1];
