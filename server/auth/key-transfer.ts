import { pushEvent } from '../kernel/push';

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

pushEvent('key_sync_abort', (sender) => {
  const { state, push, user, device } = sender;
  if (state.keyAskers.get(user.id) !== device.device_id) return;
  state.keyAskers.delete(user.id);
  push.notifyOtherDevices(sender, 'key_sync_abort', { device_id: device.device_id });
});
