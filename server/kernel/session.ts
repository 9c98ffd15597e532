import { createHash } from 'node:crypto';
import { unixNow } from './clock';
import type { State } from './state';

type RecordOf<Name extends 'users' | 'devices'> = NonNullable<ReturnType<State[Name]['get']>>;

/** Who is calling, and from which device. */
export interface Session {
  user: RecordOf<'users'>;
  device: RecordOf<'devices'>;
}

export const hashOf = (secret: string): string => createHash('sha256').update(secret).digest('hex');

/** The session that this client key and device id belong to. */
export function findSession(state: State, clientKey: unknown, deviceId: unknown): Session | undefined {
  if (typeof clientKey !== 'string' || typeof deviceId !== 'string' || !clientKey) return undefined;
  const device = state.devicesById.first(deviceId);
  const user = state.users.get(device?.user_id);
  if (!device || !user || user.deleted || user.deactivated) return undefined;
  return device.client_key_hash === hashOf(clientKey) ? { user, device } : undefined;
}

/** Once a minute is enough for a list of devices, and spares the disk. */
export function noteActivity(state: State, { device }: Session): void {
  const now = unixNow();
  if (now - device.last_request > 60) state.devices.update(device, { last_request: now });
}
