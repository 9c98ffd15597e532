import type { Push } from '../kernel/push';
import { unixNow } from '../kernel/clock';
import { currentMemberships, isCurrent } from './tables';
import type { State } from '../kernel/state';

/** Everybody who shares an organisation with the user, except that user. */
export function colleaguesOf(state: State, userId: number): Set<number> {
  const colleagues = new Set(
    currentMemberships(state, userId).flatMap(({ company_id }) =>
      state.membershipsByCompany
        .get(company_id)
        .filter(isCurrent)
        .map(({ user_id }) => user_id),
    ),
  );
  colleagues.delete(userId);
  return colleagues;
}

/** Tells colleagues that somebody came or left, unless they hide their online status. */
export function announcePresence(state: State, push: Push, userId: number, online: boolean): void {
  if (!state.users.get(userId)?.settings.online_status) return;
  push.notify(colleaguesOf(state, userId), 'online_status_change', { time: unixNow(), userId, online });
}

/** Tells a user's other devices that one came or left: they may hand over keys to each other. */
export function announceDevice(
  state: State,
  push: Push,
  userId: number,
  deviceId: string,
  connected: boolean,
): void {
  const user = state.users.get(userId);
  const device = { device_id: deviceId, ip_address: state.devicesById.first(deviceId)?.ip_address ?? '' };
  if (user)
    push.notifyOtherDevices(
      { user, device },
      connected ? 'new_device_connected' : 'device_disconnected',
      device,
    );
}
