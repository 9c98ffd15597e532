import type { DeviceMessageJson, SessionKeyJson } from '../../client/base/protocol/keys';
import type { Store } from '../kernel/store';

/** What a device's own encryption published, so that others can write to it. */
export interface MxDeviceRecord {
  /** User id and the device's name, such as "12/ABCDEFGHIJ". */
  id: string;
  user_id: number;
  /** The signed-in device behind it. */
  device_id: string;
  mx_device_id: string;
  /** JSON text of the device's keys, as it signed them. */
  keys: string;
  /** The owner's signature over the device's fingerprint. */
  signature: string;
  /** Keys that each serve one new session, by name; the oldest is given out first. */
  onetime_keys: Record<string, unknown>;
  /** Given out when no one-time key is left. */
  fallback_key: Record<string, unknown> | null;
  fallback_key_used: boolean;
}

/** A message from device to device, kept until its receiver has fetched what came after it. */
export interface DeviceMessageRecord extends DeviceMessageJson {
  user_id: number;
  mx_device_id: string;
}

/** A backed-up key of one group session, encrypted under the owner's master key. */
export interface SessionKeyRecord extends SessionKeyJson {
  /** Owner, chat and session, joined by "/". */
  id: string;
  user_id: number;
}

export function deviceKeyTables(store: Store) {
  const mxDevices = store.table<MxDeviceRecord>('mx_devices');
  const deviceMessages = store.table<DeviceMessageRecord>('device_messages');
  const sessionKeys = store.table<SessionKeyRecord>('session_keys');
  return {
    mxDevices,
    mxDevicesByUser: mxDevices.index((device) => device.user_id),
    deviceMessages,
    deviceMessagesByDevice: deviceMessages.index((message) => `${message.user_id}/${message.mx_device_id}`),
    sessionKeys,
    sessionKeysByUser: sessionKeys.index((key) => key.user_id),
  };
}
