import { hexStr2Arr } from '@base/crypto/encodings';
import { digest } from '@base/crypto/hashes';
import { verifyRSASSA } from '@base/crypto/rsa';
import { deviceInfoFromKeys, type MxDeviceInfo } from '@core/models/keys/mx-device-info';
import type { Json } from '@core/models/reading';
import type { SecurityService } from '@crypto/security.service';
import { areTexts, fingerprintText, isValidDeviceKeys, type MxUserRef } from '../model/devices';
import { answerOf } from '../platform/answer';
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

/** Whether the owner has signed the device with this key. After they have made new keys, a signature by the old one is void. */
export async function isVouchedFor(
  device: MxDeviceInfo,
  owner: MxUserRef,
  publicSigningKey: CryptoKey,
): Promise<boolean> {
  const signature = device.unsigned.tl_signature;
  if (!signature) return false;
  try {
    const hash = await digest(fingerprintText(device.getFingerprint()!, owner, device.deviceId));
    return await verifyRSASSA(publicSigningKey, hash, hexStr2Arr(signature));
  } catch (error) {
    console.error(
      `[ERROR] An error occured while verifying device keys signature of one of our own device ${owner.mxId}:${device.deviceId} (signature "${signature}")`,
      error,
    );
    return false;
  }
}

/** The keys with which people sign their devices, by Matrix id. */
export async function signingKeysOf(
  security: SecurityService,
  users: readonly MxUserRef[],
): Promise<Map<string, JsonWebKey>> {
  const keys = new Map<string, JsonWebKey>();
  if (!users.length) return keys;
  const ids = users.flatMap(({ id }) => id ?? []);
  for (const { userId, publicKey } of await answerOf(security.getPublicKeys(ids, 'signing'))) {
    const user = users.find(({ id }) => id === userId);
    if (user && publicKey) keys.set(user.mxId, JSON.parse(publicKey) as JsonWebKey);
  }
  return keys;
}
