/*
 * Defines the store slices for the file storage: the action creators, the reducers they address
 * and the selectors that read them back. Creators and reducers meet only through the type strings,
 * so both sides must change together.
 */
import type { CloudFolder } from '@core/models/files/cloud-folder';
import { type PayloadAction, valueReducer } from '@core/store/slice';
import { createFeatureSelector } from '@ngrx/store';
import type { StorageItem } from './storage-items';

export const setFile = (payload: StorageItem | null) => ({ type: 'SET_FILE', payload });
export const setCurrentFolder = (payload: CloudFolder | null) => ({ type: 'SET_CUR_FOLDER', payload });
export const setCurrentFolderId = (payload: number) => ({ type: 'SET_CUR_FOLDER_ID', payload });
/**
 * Copies the list, so that later changes to the caller's array do not reach the store.
 */
export const setSelectedFiles = (items: readonly StorageItem[]) => ({
  type: 'SET_SELECTED_FILES',
  payload: [...items],
});

export const fileReducers = {
  activeFile: valueReducer<StorageItem | null>('SET_FILE', null),
  currentFolder: valueReducer<CloudFolder | null>('SET_CUR_FOLDER', null),
  // Ignores negative ids: with folder 7 open, a payload of -1 leaves 7, while 0 leads to the root.
  currentFolderId: (id = 0, { type, payload }: PayloadAction): number =>
    type === 'SET_CUR_FOLDER_ID' && payload >= 0 ? payload : id,
  selectedFiles: valueReducer<StorageItem[]>('SET_SELECTED_FILES', []),
};

/**
 * The names given to these selectors must equal the keys of fileReducers, or they find no state.
 */
export const selectActiveFile = createFeatureSelector<StorageItem | null>('activeFile');
export const selectCurrentFolder = createFeatureSelector<CloudFolder | null>('currentFolder');
export const selectCurrentFolderId = createFeatureSelector<number>('currentFolderId');
export const selectSelectedFiles = createFeatureSelector<StorageItem[]>('selectedFiles');
