import { createFeatureSelector, createSelector } from '@ngrx/store';
import { type PayloadAction, valueReducer } from './slice';

const type = 'SET_CURRENLTLY_EDITING_FORM';

/** Says whether a form is open that a navigation would throw away. */
export class SetCurrentlyEditingFormAction implements PayloadAction<boolean> {
  readonly type = type;
  constructor(readonly payload: boolean) {}
}

export const currentlyEditingFormReducer = valueReducer<boolean | null>(type, null);

export const selectCurrentlyEditingForm = createSelector(
  createFeatureSelector<boolean | null>('currentlyEditingForm'),
  (isEditing) => isEditing === true,
);
