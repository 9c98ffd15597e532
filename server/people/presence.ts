import type { Push } from '../kernel/push';
import { currentMemberships, isCurrent, type MembershipRecord } from '../company/tables';
import { unixNow } from '../kernel/clock';
import type { State } from '../kernel/state';

interface Teller {
  state: State;
  push: Push;
}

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

/** Shows somebody whom colleagues may see from now on, if they are online already. */
export function announceArrival({ state, push }: Teller, userId: number): void {
  if (push.isOnline(userId)) announcePresence(state, push, userId, true);
}

/** Somebody whose time in an organisation has ended looks offline there, even while they are online elsewhere. */
export function announceDeparture(teller: Teller, membership: Readonly<MembershipRecord>): void {
  if (teller.push.isOnline(membership.user_id)) showOffline(teller, membership);
}

/** To those who were their colleagues in this organisation alone. */
export function showOffline(
  { state, push }: Teller,
  { company_id, user_id }: Readonly<MembershipRecord>,
): void {
  // Of somebody who hides their status, "offline" would tell that they were online.
  if (!state.users.get(user_id)?.settings.online_status) return;
  const colleagues = colleaguesOf(state, user_id);
  const former = state.membershipsByCompany
    .get(company_id)
    .filter((one) => isCurrent(one) && one.user_id !== user_id && !colleagues.has(one.user_id))
    .map((one) => one.user_id);
  push.notify(former, 'online_status_change', { time: unixNow(), userId: user_id, online: false });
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
