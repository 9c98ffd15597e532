import { pushEvent } from '../kernel/push';
import { findOwnCall, isOpen, partiesOf } from './tables';

/** These race with the report of a call's end, which takes another connection. */
const PARTING: readonly unknown[] = ['quit', 'decline', 'occupied'];

// Relays between the two parties of a call. Who sends is the server's word, never the client's.
pushEvent('signal', (sender, sent) => {
  const { state, push, user, device } = sender;
  const fields = (sent ?? {}) as Record<string, unknown>;
  const call = findOwnCall(state, user.id, fields['call_id']);
  const receiver = call && partiesOf(call).find((id) => id === fields['toUserId']);
  if (!receiver || (!isOpen(call) && !PARTING.includes(fields['signalType']))) return;
  const signal = { ...fields, fromUserId: user.id, deviceId: device.device_id };
  if (receiver === user.id) push.notifyOtherWindows(sender, 'signal', signal);
  else push.notify([receiver], 'signal', signal);
});
