/*
 * Serves the listing, adding, editing and deleting of backup job records. The calls that change
 * something need the edit permission and leave an audit entry. All of them answer with the
 * complete list, so a client can replace its own copy after any call. A submitted form is checked
 * and translated into a record before the store changes.
 */
import type { BackupJobJson } from '../../client/base/protocol/server';
import { audit } from '../audit/audit';
import { requireServerPermission } from '../company/access';
import { integer, oneOf, optional, shortText, type Values } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { withoutPassword } from '../kernel/unused-password';

const EDIT = 'admin_edit_backups';

/**
 * These are the names a client sends, and some differ from the record's: minute becomes
 * cron_minute, max_keep_old_backups becomes keep_max_old_backups. A new field has to be added here
 * and in readJob.
 */
const jobFields = {
  type: optional(oneOf('database', 'storage_full', 'storage_incremental')),
  description: optional(shortText),
  minute: shortText,
  hour: shortText,
  day: shortText,
  month: shortText,
  weekday: shortText,
  target: shortText,
  target_protocol: optional(oneOf('local_dir', 'ftp', 'sftp', 'ftps', 'nfs', 'smb')),
  target_server: shortText,
  target_port: optional(shortText),
  target_username: optional(shortText),
  target_password: optional(shortText),
  target_domain: optional(shortText),
  filename: shortText,
  max_keep_old_backups: shortText,
};

const allJobs = ({ state }: Call) => ({ backups: state.backupJobs.all() });

path('/server/list_backup', {}, (call) => {
  requireServerPermission(call, 'admin_view_backups');
  return allJobs(call);
});

path('/server/add_backup', jobFields, (call, form) => {
  requireServerPermission(call, EDIT);
  audit(call, 0, 'server', 'add_backup', { new: call.state.backupJobs.add(readJob(form)) });
  return allJobs(call);
});

path('/server/edit_backup', { backup_id: integer, ...jobFields }, (call, { backup_id, ...form }) => {
  // Read before the put below, so that the audit entry can show the job as it was.
  const old = requireJob(call, backup_id);
  audit(call, 0, 'server', 'edit_backup', {
    old,
    new: call.state.backupJobs.put({ id: old.id, ...readJob(form) }),
  });
  return allJobs(call);
});

path('/server/delete_backup', { backup_id: integer }, (call, { backup_id }) => {
  const old = requireJob(call, backup_id);
  call.state.backupJobs.delete(old.id);
  audit(call, 0, 'server', 'delete_backup', { old });
  return allJobs(call);
});

/**
 * Checks the permission before the lookup, so a caller without it is not told whether a job with
 * this id exists.
 */
function requireJob(call: Call, id: number): Readonly<BackupJobJson> {
  requireServerPermission(call, EDIT);
  return call.state.backupJobs.get(id) ?? refuse('invalid_value', 'There is no such backup job');
}

function readJob(form: Values<typeof jobFields>): Omit<BackupJobJson, 'id'> {
  // Trimming serves the check alone: a value of blanks is refused, but the record keeps the text
  // as it was sent.
  if (![form.target, form.target_server, form.filename].every((value) => value.trim()))
    refuse('missing_values', 'Server, target path and file name are needed');
  // One to four digits allow 0 to 9999, so '-1', '2.5' and '' are refused, while '007' is stored
  // as the number 7.
  if (!/^\d{1,4}$/.test(form.max_keep_old_backups))
    refuse('invalid_value', 'The number of old backups must be a whole number');
  return {
    type: form.type ?? null,
    description: form.description ?? '',
    cron_minute: readSchedule('minute', form.minute, 0, 59),
    cron_hour: readSchedule('hour', form.hour, 0, 23),
    cron_day_of_month: readSchedule('day', form.day, 1, 31),
    cron_month: readSchedule('month', form.month, 1, 12),
    cron_day_of_week: readSchedule('weekday', form.weekday, 1, 7),
    target: form.target,
    target_protocol: form.target_protocol ?? null,
    target_server: form.target_server,
    target_port: form.target_port ?? '',
    target_username: form.target_username ?? '',
    target_password: withoutPassword(form.target_password),
    target_domain: form.target_domain ?? '',
    filename: form.filename,
    keep_max_old_backups: Number(form.max_keep_old_backups),
  };
}

function readSchedule(name: string, value: string, least: number, most: number): string {
  const isValid = value === '*' || (/^\d+$/.test(value) && Number(value) >= least && Number(value) <= most);
  return isValid
    ? value
    : refuse('invalid_value', `The ${name} must be * or a number from ${least} to ${most}`);
}
