import type { BackupJobJson, FederationServerJson } from '@base/protocol/server';
import { asSent, integer, integerOrZero, modelOf, text } from '../reading';

/** A backup that the server makes on a schedule. */
export class BackupJob extends modelOf<BackupJobJson>()({
  id: asSent<number>,
  type: asSent<string>,
  description: asSent<string>,
  cronMinute: asSent<string>,
  cronHour: asSent<string>,
  cronDayOfMonth: asSent<string>,
  cronMonth: asSent<string>,
  cronDayOfWeek: asSent<string>,
  source: asSent<string>,
  target: asSent<string>,
  targetProtocol: asSent<string>,
  targetServer: asSent<string>,
  targetPort: asSent<number | string>,
  targetUsername: asSent<string>,
  targetPassword: asSent<string>,
  targetDomain: asSent<string>,
  filename: asSent<string>,
  lastRun: asSent<number>,
  lastError: asSent<string>,
  keepMaxOldBackups: asSent<number>,
}) {}

/** Another server that this one exchanges messages with. */
export class FederationServer extends modelOf<FederationServerJson>()({
  id: integerOrZero,
  serverUrl: text,
  /** user id */
  addedBy: integer,
  addedOn: asSent<number | string>,
  status: integer,
}) {}
