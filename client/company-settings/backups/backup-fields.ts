/*
 * Describes the form for a backup job as data: which fields it has, in which order, with which
 * texts and rules. A compact table is expanded into full field descriptions, and the two fields
 * with a list of options are put in at their places.
 */
import type { BackupJob } from '@core/models/server/server-administration';
import type { RecordField } from '../record-form/record-fields.component';

export type BackupDraft = Omit<BackupJob, 'deserialize'>;

export enum BackupType {
  Database = 'database',
  StorageFull = 'storage_full',
  StorageIncremental = 'storage_incremental',
}

const T = 'dashboard.companySettings.backup.newModal';

/**
 * Texts are found by position, not by value: `database` is option 0 and `storage_incremental`
 * option 2. A new type in the middle of the enum would shift the texts after it.
 */
export const backupTypes = Object.values<string>(BackupType).map((value, index) => ({
  value,
  text: `${T}.type.options.${index}`,
}));
/**
 * Numbered by position as well, so the order has to match the translations.
 */
const protocols = ['local_dir', 'ftp', 'sftp', 'ftps', 'nfs', 'smb'].map((value, index) => ({
  value,
  text: `${T}.protocol.options.${index}`,
}));

/**
 * Each line holds the key in the draft, the name in the translations, which often differs, and the
 * extras of the field. `as const` keeps the keys literal, so that they fit the keys of
 * `BackupDraft`.
 */
const LINES = [
  ['description', 'description', {}],
  ['cronMinute', 'minute', { required: true, numeric: true, isShort: true }],
  ['cronHour', 'hour', { required: true, numeric: true, isShort: true }],
  ['cronDayOfMonth', 'day', { required: true, numeric: true, isShort: true }],
  ['cronMonth', 'month', { required: true, numeric: true, isShort: true }],
  ['cronDayOfWeek', 'weekDay', { required: true, numeric: true, isShort: true }],
  ['targetServer', 'server', { required: true }],
  ['targetPort', 'port', { numeric: true }],
  ['targetUsername', 'user', {}],
  ['targetPassword', 'password', { kind: 'password' }],
  ['targetDomain', 'domain', {}],
  ['target', 'target', { required: true }],
  ['filename', 'name', { required: true }],
  ['keepMaxOldBackups', 'old', { required: true, numeric: true }],
] as const;

const lines = LINES.map(([key, name, more]) => ({
  key,
  label: `${T}.${name}.label`,
  hint: `${T}.${name}.placeholder`,
  ...more,
}));
/**
 * Gives 6 at present. Looking the place up lets lines be added before it without moving the
 * protocol away from the server.
 */
const firstOfTarget = lines.findIndex(({ key }) => key === 'targetServer');

export const fields: readonly RecordField<BackupDraft>[] = [
  { key: 'type', label: `${T}.type.label`, options: backupTypes },
  ...lines.slice(0, firstOfTarget),
  { key: 'targetProtocol', label: `${T}.protocol.label`, options: protocols },
  ...lines.slice(firstOfTarget),
];
