import type { Json } from '../reading';

export enum DeviceVerification {
  Blocked = -1,
  Unverified = 0,
  Verified = 1,
}

/** One device of a user, with the keys by which others encrypt for it. */
export class MxDeviceInfo {
  algorithms: string[] = [];
  /** by "ed25519:" or "curve25519:" and device id */
  keys: Record<string, string | undefined> = {};
  signatures: Record<string, Record<string, string>> = {};
  /** the user's signature of the device, as the server holds it */
  unsigned: { tl_signature?: string } = {};
  verified = DeviceVerification.Unverified;
  known = false;

  constructor(readonly deviceId: string) {}

  getFingerprint(): string | undefined {
    return this.keys[`ed25519:${this.deviceId}`];
  }

  getIdentityKey(): string | undefined {
    return this.keys[`curve25519:${this.deviceId}`];
  }

  isVerified(): boolean {
    return this.verified === DeviceVerification.Verified;
  }
}

export function deviceInfoFromKeys({
  device_id,
  algorithms,
  keys,
  signatures,
  unsigned,
}: Json): MxDeviceInfo {
  const tl_signature = unsigned?.tl_signature;
  return Object.assign(new MxDeviceInfo(device_id), {
    algorithms,
    keys,
    signatures,
    unsigned: tl_signature ? { tl_signature } : {},
  });
}
