/*
 * Keeps one member, or null, in the store as the user of the sidebar.
 */
import type { User } from '@core/models/people/user';
import { type PayloadAction, valueReducer } from '@core/store/slice';
import { createFeatureSelector, provideState } from '@ngrx/store';

/** Names the member whom the right sidebar shows. */
export class SetActiveSidebarUserAction implements PayloadAction {
  readonly type = 'SET_ACTIVE_SIDEBAR_USER';
  constructor(readonly payload: User | null) {}
}

export const selectActiveSidebarUser = createFeatureSelector<User | null>('activeSidebarUser');

/**
 * The feature key must match the selector's, and the action type must match the class above. The
 * state starts as null.
 */
export const provideActiveSidebarUser = () =>
  provideState('activeSidebarUser', valueReducer<User | null>('SET_ACTIVE_SIDEBAR_USER', null));
