import type { Store } from '../kernel/store';

/** The definition of a backup, as clients read it. It is a record only: no job ever runs. */
export interface BackupJobRecord {
  id: number;
  type: string | null;
  description: string;
  cron_minute: string;
  cron_hour: string;
  cron_day_of_month: string;
  cron_month: string;
  cron_day_of_week: string;
  target: string;
  target_protocol: string | null;
  target_server: string;
  target_port: string;
  target_username: string;
  target_password: string;
  target_domain: string;
  filename: string;
  keep_max_old_backups: number;
}

export const backupTables = (store: Store) => ({ backupJobs: store.table<BackupJobRecord>('backup_jobs') });
