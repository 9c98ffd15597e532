import { unixNow } from '../kernel/clock';
import type { Call } from '../kernel/path';
import type { State } from '../kernel/state';
import type { AuditCategory } from './tables';

/** Each is stored as JSON, a text as it is. */
export interface AuditDetails {
  /** What was acted on, such as `{ user_id, email }`. The names of those people are added. */
  params?: { user_id?: number; user_ids?: readonly number[]; [name: string]: unknown };
  old?: unknown;
  new?: unknown;
}

const SECRET_NAMES = /^(.+_)?(password|password_repeat|secret|token|client_key)$/;
const LONGEST_DETAIL = 4000;

/**
 * Notes an administrative change. Each path that makes one calls this afterwards:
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
    action_params: describe(details.params && { ...details.params, ...namesOf(state, details.params) }),
    old: describe(details.old),
    new: describe(details.new),
    ip_address: ipAddress,
    user: JSON.stringify({ id, first_name, last_name, email }),
  });
}

/** Whoever searches the log knows how people are called, and not their numbers. */
function namesOf(state: State, { user_id, user_ids = [user_id ?? 0] }: NonNullable<AuditDetails['params']>) {
  const users = user_ids.flatMap((id) => state.users.get(id) ?? []);
  return users.length
    ? { names: users.map(({ first_name, last_name }) => [first_name, last_name].filter(Boolean).join(' ')) }
    : {};
}

function describe(value: unknown): string {
  if (value === undefined) return '';
  const text = typeof value === 'string' ? value : JSON.stringify(value, hideSecrets);
  return text.length > LONGEST_DETAIL ? `${text.slice(0, LONGEST_DETAIL)}…` : text;
}

const hideSecrets = (name: string, value: unknown): unknown =>
  SECRET_NAMES.test(name) && typeof value === 'string' && value ? '***' : value;
