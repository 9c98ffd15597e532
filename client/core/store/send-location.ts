/*
 * Holds one switch, the last payload of `SET_SEND_LOCATION`; null until the first one, which tells
 * "not set yet" from a chosen false.
 */
import { createFeatureSelector } from '@ngrx/store';
import { type PayloadAction, valueReducer } from './slice';

/** Whether each message takes the sender's position along. */
export class SetSendLocationAction implements PayloadAction {
  readonly type = 'SET_SEND_LOCATION';
  constructor(readonly payload: boolean) {}
}

export const sendLocationReducer = valueReducer<boolean | null>('SET_SEND_LOCATION', null);

export const selectSendLocation = createFeatureSelector<boolean | null>('sendLocation');
