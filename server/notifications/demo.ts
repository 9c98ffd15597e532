/*
 * Gives one demo user three notifications of different ages. The channels, the event and the users
 * must exist already, because each lookup is asserted to succeed.
 */
import { noKey } from '../keys/tables';
import type { Demo } from '../demo/demo';
import { unixNow } from '../kernel/clock';
import type { NotificationType } from './tables';

const HOUR = 3600;

/** Lene has been admitted to one channel, and is invited to another and to an event. */
export function addDemoNotifications({ state, userIds }: Demo): void {
  const user_id = userIds.get('lene')!;
  const channel = (wanted: string) => state.channels.find(({ name }) => name === wanted)!;
  // Goes straight to the table, as addNotification would stamp the present moment instead of a
  // time in the past.
  const notify = (type: NotificationType, subject_id: number, time: number) =>
    state.notifications.add({ user_id, type, subject_id, time, seen: null });
  notify('membership_granted', channel('Works council').id, unixNow() - 50 * HOUR);
  const review = state.events.find(({ name }) => name === 'Final review')!;
  notify('event_invite', review.id, unixNow() - 3 * HOUR);

  const invite = state.invites.add({
    ...noKey,
    channel_id: channel('night-shift').id,
    sender_id: userIds.get('pavel')!,
    recipient_id: user_id,
    text: 'So that you can read along during the move on Saturday.',
    time: unixNow() - 2 * HOUR,
    status: 'open',
  });
  // Comes last because it is the newest: the list is reversed for display, not sorted by time.
  notify('invite', invite.id, invite.time);
}
