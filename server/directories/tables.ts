import type { DirectoryJson } from '../../client/base/protocol/server';
import type { Store } from '../kernel/store';

/** An organisation's connection to a directory server. It is a record only: nothing ever connects. */
export interface DirectoryRecord extends DirectoryState {
  company_id: number;
  /** What the form sets, under the names that the list has. */
  settings: Omit<DirectoryJson, keyof DirectoryState>;
}

type DirectoryState = Pick<DirectoryJson, 'id' | 'is_active' | 'status' | 'last_connect'>;

export function directoryTables(store: Store) {
  const directories = store.table<DirectoryRecord>('directories');
  return { directories, directoriesByCompany: directories.index(({ company_id }) => company_id) };
}
