/*
 * Holds one set of permissions, replaced as a whole by each `SET_PERMISSIONS` and cleared by a
 * null payload.
 */
import { createFeatureSelector } from '@ngrx/store';
import { Permissions } from '../models/company/permissions';
import type { PayloadAction } from './slice';

/** What the signed-in user may do in the active organisation. */
export class SetPermissionsAction implements PayloadAction {
  readonly type = 'SET_PERMISSIONS';
  constructor(readonly payload: Permissions | null) {}
}

export const permissionsReducer = (
  state: Permissions | null = null,
  { type, payload }: PayloadAction<Permissions | null>,
): Permissions | null => {
  if (type !== 'SET_PERMISSIONS') return state;
  // The copy is a new object, so selectors notice even a payload that was changed in place and
  // dispatched again.
  return payload ? Object.assign(new Permissions(), payload) : null;
};

export const selectPermissions = createFeatureSelector<Permissions | null>('permissions');
