/*
 * Finds, shows and removes the encryption records of devices, and tells the people concerned. A
 * record belongs to one signed-in device through device_id, while messages hang on the pair of
 * user and mx_device_id. Removal therefore has to clear both.
 */
import type { PushEvent } from '../../client/base/protocol/push-events';
import type { Call } from '../kernel/path';
import type { Push } from '../kernel/push';
import { colleaguesOf } from '../people/presence';
import type { MxDeviceRecord } from './tables';
import type { State } from '../kernel/state';

/**
 * A Call has both fields, so a path can pass its call as it is.
 */
type Teller = { state: State; push: Push };

/** The device encryption of the device that is calling, once it has published its keys. */
export const ownMxDevice = ({ state, user, device }: Call): Readonly<MxDeviceRecord> | undefined =>
  state.mxDevicesByUser.get(user.id).find(({ device_id }) => device_id === device.device_id);

/** A device without key is one that is gone. */
export const deviceRecordView = (state: State, record: Readonly<MxDeviceRecord>, isGone = false) => ({
  user_id: record.user_id,
  mx_user_id: state.users.get(record.user_id)?.mx_user_id,
  device_id: record.device_id,
  mx_device_id: record.mx_device_id,
  signature: isGone ? '' : record.signature,
  mx_device_key: isGone ? null : record.keys,
});

/**
 * The user is notified too, not just the colleagues, since their other devices hold the same list.
 */
export function tellDeviceChange(
  { state, push }: Teller,
  event: PushEvent,
  userId: number,
  records: object[],
): void {
  push.notify([userId, ...colleaguesOf(state, userId)], event, records);
}

/** Nobody may encrypt for a device whose session has ended. */
export function removeMxDevices(teller: Teller, userId: number, deviceId: string): void {
  const { state } = teller;
  // The filter makes a new list, so the records can still be shown after they are deleted below.
  const gone = state.mxDevicesByUser.get(userId).filter(({ device_id }) => device_id === deviceId);
  // A device that never published keys leaves without an event.
  if (!gone.length) return;
  for (const { id, mx_device_id } of gone) {
    state.mxDevices.delete(id);
    // Messages are filed under the name, such as "12/OLD", and nobody would fetch them once that
    // name is gone.
    for (const message of state.deviceMessagesByDevice.get(`${userId}/${mx_device_id}`))
      state.deviceMessages.delete(message.id);
  }
  const records = gone.map((record) => deviceRecordView(state, record, true));
  tellDeviceChange(teller, 'removed_mx_device', userId, records);
}
