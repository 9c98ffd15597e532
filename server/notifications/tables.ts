/*
 * Stores notifications and finds them by user. User, type and subject together identify an item,
 * and addNotification keeps one of each by removing before it adds, so a repeated one is unseen
 * again and carries the new time.
 */
import type { NotificationJson } from '../../client/base/protocol/server';
import type { Store } from '../kernel/store';
import { unixNow } from '../kernel/clock';
import type { State } from '../kernel/state';

export type NotificationType = NotificationJson['type'];

export interface NotificationRecord extends Omit<NotificationJson, 'content'> {
  user_id: number;
  /**
   * A record id in the table that the type implies, or null for an item about nothing in
   * particular.
   */
  subject_id: number | null;
}

export function notificationTables(store: Store) {
  const notifications = store.table<NotificationRecord>('notifications');
  return { notifications, notificationsByUser: notifications.index(({ user_id }) => user_id) };
}

/** Puts an item into a user's notification centre; the same item again takes the place of the old one. */
export function addNotification(
  state: State,
  userId: number,
  type: NotificationType,
  subjectId: number | null = null,
): void {
  // Has to come before the add, or it would take the new item away as well.
  removeNotification(state, userId, type, subjectId);
  const time = unixNow();
  state.notifications.add({ user_id: userId, type, subject_id: subjectId, time, seen: null });
}

export function removeNotification(
  state: State,
  userId: number,
  type: NotificationType,
  subjectId: number | null,
): void {
  for (const item of state.notificationsByUser.get(userId)) {
    // Null equals null here, so items without a subject are replaced too.
    if (item.type === type && item.subject_id === subjectId) state.notifications.delete(item.id);
  }
}
