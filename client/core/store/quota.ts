import { createFeatureSelector } from '@ngrx/store';
import { StorageQuota } from '../models/files/storage-quota';
import { collectionReducer, type PayloadAction } from './slice';

export class SetQuotaAction implements PayloadAction {
  readonly type = 'SET_QUOTA';
  constructor(readonly payload: StorageQuota) {}
}

/** A quota is adjusted in place when a file comes or goes; only a copy shows the selectors that it has changed. */
export const quotaReducer = collectionReducer<StorageQuota | null>(null, {
  SET_QUOTA: (_, quota: StorageQuota) => Object.assign(new StorageQuota(), quota),
});

export const selectQuota = createFeatureSelector<StorageQuota | null>('quota');
