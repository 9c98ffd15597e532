import type { AuditLogCategory } from '../../client/base/protocol/companies';
import type { Store } from '../kernel/store';

export type AuditCategory = `${AuditLogCategory}`;

/** One administrative change. It travels as it is stored; a text that does not apply is empty. */
export interface AuditRecord {
  id: number;
  time: number;
  /** 0 for what concerns the whole server. */
  company_id: number;
  category: AuditCategory;
  action: string;
  action_params: string;
  old: string;
  new: string;
  ip_address: string;
  /** JSON: who did it, as they were called then. */
  user: string;
}

export const auditTables = (store: Store) => ({ auditLog: store.table<AuditRecord>('audit_log') });
