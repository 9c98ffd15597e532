/*
 * Fills the demo state with three sample backup jobs, written as one row each and spread into the
 * separate cron fields that a job record stores.
 */
import type { Demo } from '../demo/demo';
import { withoutPassword } from '../kernel/unused-password';

export function addBackupJobs({ state }: Demo): void {
  for (const [type, description, schedule, filename, keep_max_old_backups] of [
    ['database', 'Every night', '30 2 * * *', 'database-%YY-%MM-%DD.sql', 14],
    ['storage_full', 'Sunday morning', '0 4 * * 7', 'files-%YY-%MM-%DD.tar', 4],
    ['storage_incremental', 'Every hour', '5 * * * *', 'changes-%MM-%DD-%hh.tar', 48],
  ] as const) {
    // The names follow cron's own order, so '30 2 * * *' gives minute 30, hour 2 and * for the
    // other three.
    const [cron_minute, cron_hour, cron_day_of_month, cron_month, cron_day_of_week] = schedule.split(' ');
    state.backupJobs.add({
      ...{ type, description, filename, keep_max_old_backups },
      ...{ cron_minute, cron_hour, cron_day_of_month, cron_month, cron_day_of_week },
      ...{ target: '/backups', target_protocol: 'sftp', target_server: 'vault.norrvik.example' },
      ...{ target_port: '22', target_username: 'backup', target_domain: '' },
      target_password: withoutPassword('given'),
    });
  }
}
