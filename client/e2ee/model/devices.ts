import type { MxDeviceInfo } from '@core/models/keys/mx-device-info';
import type { Json } from '@core/models/reading';
import type { MxDeviceKeys } from '@crypto/key-records';
import type { JsonKeyMap } from './json-key-map';

export enum MxAlgorithm {
  Olm = 'm.olm.v1.curve25519-aes-sha2',
  Megolm = 'm.megolm.v1.aes-sha2',
  MegolmBackup = 'm.megolm_backup.v1.curve25519-aes-sha2',
}

export enum DeviceKeyAlgorithm {
  FingerprintKey = 'ed25519',
  IdentityKey = 'curve25519',
}

export interface MxUserRef {
  /** null where only the Matrix id is at hand */
  id: number | null;
  mxId: string;
}

/** By user, then by device id. */
export type DevicesByUser = JsonKeyMap<MxUserRef, Map<string, MxDeviceInfo>>;

export interface UserDevice {
  userId: MxUserRef;
  deviceInfo: MxDeviceInfo;
}

export interface DeviceAddress {
  userId: MxUserRef;
  deviceId: string;
}

export const listDevices = (devices: DevicesByUser): UserDevice[] =>
  devices
    .entries()
    .flatMap(([userId, own]) => [...own.values()].map((deviceInfo) => ({ userId, deviceInfo })));

export const addressOf = ({ userId, deviceInfo }: UserDevice): DeviceAddress => ({
  userId,
  deviceId: deviceInfo.deviceId,
});

/** For logs. */
export const nameOf = ({ userId, deviceInfo }: UserDevice): string => `${userId.mxId}:${deviceInfo.deviceId}`;

/** Checks the shape only, not the signature. */
export function isValidDeviceKeys(keys: Json): keys is MxDeviceKeys {
  return (
    !!keys?.device_id &&
    !!keys.user_id &&
    !!keys.keys &&
    !!keys.signatures &&
    Array.isArray(keys.algorithms) &&
    Object.keys(keys.keys).every((name) =>
      Object.values(DeviceKeyAlgorithm).some((algorithm) => name.startsWith(algorithm)),
    )
  );
}

/** The text whose hash a user signs to vouch for a device of theirs. */
export const fingerprintText = (fingerprint: string, user: MxUserRef, deviceId: string): string =>
  [fingerprint, user.id, user.mxId, deviceId].join('$');

/** Whether members of a record from outside are all non-empty texts. */
export const areTexts = (...values: unknown[]): boolean =>
  values.every((value) => typeof value === 'string' && value !== '');
