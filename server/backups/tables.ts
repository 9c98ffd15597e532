import type { BackupJobJson } from '../../client/base/protocol/server';
import type { Store } from '../kernel/store';

/** Records only: no job ever runs. */
export const backupTables = (store: Store) => ({ backupJobs: store.table<BackupJobJson>('backup_jobs') });
