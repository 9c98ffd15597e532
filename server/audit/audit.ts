import { unixNow } from '../kernel/clock';
import type { Call } from '../kernel/path';
import type { AuditCategory } from './tables';

/** Each is stored as JSON, a text as it is. */
export interface AuditDetails {
  /** What was acted on, such as `{ user_id, email }`. */
  params?: unknown;
  old?: unknown;
  new?: unknown;
}

const SECRET_NAMES = /^(.+_)?(password|password_repeat|secret|token|client_key)$/;
const LONGEST_DETAIL = 4000;

/**
 * Notes an administrative change, once it has been made:
 * `audit(call, company_id, 'group', 'rename_group', { params: { group_id }, old: former, new: name })`.
 * `companyId` is 0 for what concerns the whole server.
 */
export function audit(
  { state, user, ipAddress }: Pick<Call, 'state' | 'user' | 'ipAddress'>,
  companyId: number,
  category: AuditCategory,
  action: string,
  details: AuditDetails = {},
) {
  const { id, first_name, last_name, email } = user;
  return state.auditLog.add({
    time: unixNow(),
    company_id: companyId,
    category,
    action,
    action_params: describe(details.params),
    old: describe(details.old),
    new: describe(details.new),
    ip_address: ipAddress,
    user: JSON.stringify({ id, first_name, last_name, email }),
  });
}

function describe(value: unknown): string {
  if (value === undefined) return '';
  const text = typeof value === 'string' ? value : JSON.stringify(value, hideSecrets);
  return text.length > LONGEST_DETAIL ? `${text.slice(0, LONGEST_DETAIL)}…` : text;
}

const hideSecrets = (name: string, value: unknown): unknown =>
  SECRET_NAMES.test(name) && typeof value === 'string' && value ? '***' : value;
