/*
 * Hands the audit log's table and demo entries to the server; the bare import registers its path.
 */
import type { Domain } from '../kernel/domain';
import { addAuditEntries } from './demo';
import { auditTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof auditTables> {}
}

export const domain: Domain = { tables: auditTables, demo: addAuditEntries };
