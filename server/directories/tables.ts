import type { Store } from '../kernel/store';

/** An organisation's connection to a directory server. It is a record only: nothing ever connects. */
export interface DirectoryRecord {
  id: number;
  company_id: number;
  is_active: boolean;
  status: string;
  last_connect: number | null;
  /** What the form sets, under the names that the list has. */
  settings: { server: string; domain_component: string; [name: string]: unknown };
}

export function directoryTables(store: Store) {
  const directories = store.table<DirectoryRecord>('directories');
  return { directories, directoriesByCompany: directories.index(({ company_id }) => company_id) };
}
