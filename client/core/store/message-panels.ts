import { createFeatureSelector } from '@ngrx/store';
import { Chat } from '../models/chats/chat';
import type { Message } from '../models/chats/message';
import type { PayloadAction } from './slice';

/** The message whose details, reactions or readers the right sidebar shows; null for none. */
export class SetSelectedMessageAction implements PayloadAction {
  readonly type = 'SET_SELECTED_MESSAGE';
  constructor(readonly payload: Message | null) {}
}

/** How many people have seen the selected message. */
export class SetSelectedMsgReadCountAction implements PayloadAction {
  readonly type = 'SET_SELECTED_MSG_READ_COUNT';
  constructor(readonly payload: number | null) {}
}

/** The thread that the right sidebar shows; null for none. */
export class SetThreadAction implements PayloadAction {
  readonly type = 'SET_THREAD';
  constructor(readonly payload: Chat | null) {}
}

/** The message as it was when it was chosen: what happens to it in the chat does not reach the panels by itself. */
export const selectedMessageReducer = (
  state: Message | null = null,
  { type, payload }: PayloadAction<Message | null>,
): Message | null => {
  if (type !== 'SET_SELECTED_MESSAGE') return state;
  return payload ? Object.assign(Object.create(Object.getPrototypeOf(payload)), payload) : null;
};

export const selectedMsgReadCountReducer = (
  state = 0,
  { type, payload }: PayloadAction<number | null>,
): number => (type === 'SET_SELECTED_MSG_READ_COUNT' ? payload || 0 : state);

export const activeThreadReducer = (
  state: Chat | null = null,
  { type, payload }: PayloadAction<Chat | null>,
): Chat | null => {
  if (type !== 'SET_THREAD') return state;
  return payload ? Object.assign(new Chat(), payload) : null;
};

export const selectSelectedMessage = createFeatureSelector<Message | null>('selectedMessage');
export const selectSelectedMsgReadCount = createFeatureSelector<number>('selectedMsgReadCount');
export const selectActiveThread = createFeatureSelector<Chat | null>('activeThread');
