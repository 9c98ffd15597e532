import type { ImportedPersonJson } from '../../client/base/protocol/people';
import type { Store } from '../kernel/store';
import type { AttributeValue } from '../manage/attributes';

/** A list of users that is created in the background. */
export interface UserImportRecord {
  /** The token by which its status is asked for. */
  id: string;
  company_id: number;
  role_id: number;
  time: number;
  created: number;
  /** Shrinks when a row has become impossible while it waited. */
  queued: number;
}

/** A row that waits for its turn; stored, so that a restart loses none. */
export interface QueuedUserRecord extends ImportedPersonJson {
  id: number;
  import_id: string;
  group_ids: number[];
  attributes: AttributeValue[];
}

export function userImportTables(store: Store) {
  const queuedUsers = store.table<QueuedUserRecord>('queued_users');
  return {
    userImports: store.table<UserImportRecord>('user_imports'),
    queuedUsers,
    queuedUsersByImport: queuedUsers.index(({ import_id }) => import_id),
  };
}
