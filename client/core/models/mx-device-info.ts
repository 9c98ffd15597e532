import type { Json } from './reading';

/** One device of a user, with the keys by which others encrypt for it. */
export class MxDeviceInfo {
  algorithms: string[] = [];
  /** by "ed25519:" or "curve25519:" and device id */
  keys: Record<string, string> = {};
  signatures: Record<string, Record<string, string>> = {};
  /** the server's own signature of the device key */
  unsigned: { tl_signature?: string } = {};
  verified = false;
  known = false;

  constructor(readonly deviceId: string) {}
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
