import { deviceInfoFromKeys, type MxDeviceInfo } from '@core/models/keys/mx-device-info';
import type { Json } from '@core/models/reading';
import { areTexts, isValidDeviceKeys } from '../model/devices';
import { verifySignature } from '../platform/olm-library';

/** The device that a key object describes, if it names this owner and has both keys. The signature is not checked. */
export function deviceOf(keys: Json, mxUserId: string): MxDeviceInfo | null {
  if (!isValidDeviceKeys(keys) || keys.user_id !== mxUserId) return null;
  const device = deviceInfoFromKeys(keys);
  return areTexts(device.deviceId, device.getFingerprint(), device.getIdentityKey()) ? device : null;
}

/** The same for a key object that nobody has checked yet: the device must have signed it. */
export function genuineDeviceOf(keys: Json, mxUserId: string): MxDeviceInfo | null {
  const device = deviceOf(keys, mxUserId);
  return device && verifySignature(keys, mxUserId, device.deviceId, device.getFingerprint()!) ? device : null;
}
