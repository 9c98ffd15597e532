import { createFeatureSelector } from '@ngrx/store';
import type { StorageQuota } from '../models/storage-quota';
import { type PayloadAction, valueReducer } from './slice';

export class SetQuotaAction implements PayloadAction {
  readonly type = 'SET_QUOTA';
  constructor(readonly payload: StorageQuota) {}
}

export const quotaReducer = valueReducer<StorageQuota | null>('SET_QUOTA', null);

export const selectQuota = createFeatureSelector<StorageQuota | null>('quota');
