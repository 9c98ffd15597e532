import { randomBytes } from 'node:crypto';
import type { Call } from '../kernel/path';
import type { State } from '../kernel/state';
import { isActive } from '../people/directory';
import { findAccess } from './access';
import type { SeatRecord } from './tables';

const REVIEW_MS = 2000;

/** A device keeps its seat, so that a second window replaces the first. */
export function takeSeat({ state, user, device }: Call, conference_id: number): Readonly<SeatRecord> {
  const id = `${conference_id}/${device.id}`;
  const identity = `${user.id}-${randomBytes(6).toString('hex')}`;
  return (
    state.conferenceSeats.get(id) ??
    state.conferenceSeats.put({ id, conference_id, device: device.id, identity })
  );
}

/** Takes everybody out of their conference who could no longer join it. */
export async function reviewSeats(state: State): Promise<void> {
  for (const seat of state.conferenceSeats.all()) {
    const conference = state.conferences.get(seat.conference_id);
    const user = state.users.get(state.devices.get(seat.device)?.user_id);
    if (conference && user && isActive(user) && findAccess(state, user, conference.chat)) continue;
    // A seat that could not be cleared stays for the next review.
    if (!conference || (await state.conferenceServer.removeParticipant(conference.room, seat.identity)))
      state.conferenceSeats.delete(seat.id);
  }
}

/**
 * Access ends in many ways, some by the clock alone: leaving the chat or the organisation, another role, a device
 * signed out, an invitation run out. So the seats are reviewed at intervals. Returns what ends that.
 */
export function watchSeats(state: State, log: (line: string) => void): () => Promise<void> {
  let review: Promise<void> | undefined;
  const timer = setInterval(() => {
    review ??= reviewSeats(state)
      .catch((error: unknown) => log(String(error)))
      .finally(() => (review = undefined));
  }, REVIEW_MS).unref();
  return async () => {
    clearInterval(timer);
    await review;
  };
}
