/*
 * Joins the backup tables, demo jobs and paths into one domain; importing the paths registers
 * them.
 */
import type { Domain } from '../kernel/domain';
import { addBackupJobs } from './demo';
import { backupTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof backupTables> {}
}

export const domain: Domain = { tables: backupTables, demo: addBackupJobs };
