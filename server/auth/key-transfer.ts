import { type Push, pushEvent } from '../kernel/push';
import type { State } from '../kernel/state';

// An answer names no receiver. So only a user's newest request is open: the one that their other devices show.
pushEvent('key_sync_request', (sender) => {
  const { device_id, ip_address } = sender.device;
  sender.state.keyAskers.set(sender.user.id, device_id);
  sender.push.notifyOtherDevices(sender, 'key_sync_request', { device_id, ip_address, location: null });
});

pushEvent('key_sync_payload', ({ state, push, user, device }, _deviceId, _clientKey, payload) => {
  const asker = state.keyAskers.get(user.id);
  if (!asker || asker === device.device_id || state.devicesById.first(asker)?.user_id !== user.id) return;
  push.notifyDevice(asker, 'key_sync_payload', { device_id: device.device_id, payload });
});

pushEvent('key_sync_abort', ({ user, device, ...server }) =>
  endKeyRequest(server, user.id, device.device_id),
);

/** The user's other devices stop asking whether this one may have the key. */
export function endKeyRequest(
  { state, push }: { state: State; push: Push },
  userId: number,
  device_id: string,
): void {
  if (state.keyAskers.get(userId) !== device_id) return;
  state.keyAskers.delete(userId);
  push.notifyOtherDevices({ user: { id: userId }, device: { device_id } }, 'key_sync_abort', { device_id });
}
