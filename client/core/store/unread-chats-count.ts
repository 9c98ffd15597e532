/*
 * Keeps two unread counters in one slice. The action type picks the counter through a lookup
 * table, and the reducer copies the pair with that one number replaced; -1 or a missing payload is
 * stored as 0.
 */
import { createFeatureSelector } from '@ngrx/store';
import type { PayloadAction } from './slice';

export interface UnreadChatsCount {
  channels: number;
  conversations: number;
}

export enum UnreadCountActionType {
  SET_CHANNELS_COUNT = 'SET_CHANNELS_COUNT',
  SET_CONVERSATIONS_COUNT = 'SET_CONVERSATIONS_COUNT',
}

export class UnreadCountAction implements PayloadAction<number> {
  constructor(
    readonly type: UnreadCountActionType,
    readonly payload: number,
  ) {}
}

/**
 * A new counter type needs an entry here, since the reducer returns the old counts for types that
 * the table lacks.
 */
const counted: Record<string, keyof UnreadChatsCount> = {
  [UnreadCountActionType.SET_CHANNELS_COUNT]: 'channels',
  [UnreadCountActionType.SET_CONVERSATIONS_COUNT]: 'conversations',
};

/** Not a collection: 0 is a count like any other. */
export const unreadChatsCountReducer = (
  counts: UnreadChatsCount = { channels: 0, conversations: 0 },
  { type, payload }: PayloadAction<number>,
): UnreadChatsCount =>
  Object.hasOwn(counted, type) ? { ...counts, [counted[type]]: Math.max(0, payload ?? 0) } : counts;

export const selectUnreadChatsCount = createFeatureSelector<UnreadChatsCount>('unreadChatsCount');
