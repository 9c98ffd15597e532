import type { BackupJobJson, FederationServerJson } from '@base/protocol/server';
import { asSent, integer, integerOr, text, type Loose } from '../reading';

const BACKUP_JOB_SENT_AS = {
  id: 'id',
  type: 'type',
  description: 'description',
  cronMinute: 'cron_minute',
  cronHour: 'cron_hour',
  cronDayOfMonth: 'cron_day_of_month',
  cronMonth: 'cron_month',
  cronDayOfWeek: 'cron_day_of_week',
  source: 'source',
  target: 'target',
  targetProtocol: 'target_protocol',
  targetServer: 'target_server',
  targetPort: 'target_port',
  targetUsername: 'target_username',
  targetPassword: 'target_password',
  targetDomain: 'target_domain',
  filename: 'filename',
  lastRun: 'last_run',
  lastError: 'last_error',
  keepMaxOldBackups: 'keep_max_old_backups',
} satisfies Record<string, keyof BackupJobJson>;

/** A backup that the server makes on a schedule. */
export class BackupJob {
  id: number | null = null;
  type: string | null = null;
  description: string | null = null;
  cronMinute: string | null = null;
  cronHour: string | null = null;
  cronDayOfMonth: string | null = null;
  cronMonth: string | null = null;
  cronDayOfWeek: string | null = null;
  source: string | null = null;
  target: string | null = null;
  targetProtocol: string | null = null;
  targetServer: string | null = null;
  targetPort: number | string | null = null;
  targetUsername: string | null = null;
  targetPassword: string | null = null;
  targetDomain: string | null = null;
  filename: string | null = null;
  lastRun: number | null = null;
  lastError: string | null = null;
  keepMaxOldBackups: number | null = null;

  deserialize(json: Loose<BackupJobJson>): this {
    return json ? Object.assign(this, asSent(BACKUP_JOB_SENT_AS, json)) : this;
  }
}

/** Another server that this one exchanges messages with. */
export class FederationServer {
  id = 0;
  serverUrl = '';
  /** user id */
  addedBy: number | null = null;
  addedOn: number | string | null = null;
  status: number | null = null;

  deserialize(json: Loose<FederationServerJson>): this {
    this.id = integerOr(json.id, 0);
    this.serverUrl = text(json.server_url);
    this.addedBy = integer(json.added_by);
    this.addedOn = json.added_on ?? null;
    this.status = integer(json.status);
    return this;
  }
}
