/*
 * Fills the audit log of a demo with entries from the last weeks. Each goes through audit like a
 * real change, so it gets the same form, and is then moved back in time.
 */
import type { Demo } from '../demo/demo';
import { unixNow } from '../kernel/clock';
import { audit, type AuditDetails } from './audit';
import type { AuditCategory } from './tables';

const HOUR = 3600;

/**
 * Oldest first, so that ids rise with time as in a log that grew by itself.
 */
const entries: [hoursAgo: number, AuditCategory, action: string, AuditDetails][] = [
  [610, 'companysetting', 'set_settings_key', { params: { key: 'link_preview' }, old: false, new: true }],
  [530, 'group', 'create_group', { new: 'On call' }],
  [412, 'channel', 'create_channel', { params: { type: 'closed' }, new: 'control-room' }],
  [290, 'server', 'edit_backup', { params: { backup_id: 1 }, old: { keep: 7 }, new: { keep: 14 } }],
  [171, 'companysecurity', 'deactivate_ldap_server', { params: { server: 'old-directory.norrvik.example' } }],
  [98, 'channelsecurity', 'set_channel_moderator_status', { params: { channel: 'control-room' } }],
  [48, 'companysecurity', 'add_federation_server', { new: 'https://connect.harbour-authority.example' }],
  [5, 'useraccount', 'edit_user', { old: { team: 'Planning' }, new: { team: 'Control room' } }],
];

export function addAuditEntries({ state }: Demo): void {
  const [company] = state.companies.all();
  const caller = { state, user: state.users.get(company.manager_id)!, ipAddress: '192.0.2.14' };
  for (const [hoursAgo, category, action, details] of entries) {
    const entry = audit(caller, category === 'server' ? 0 : company.id, category, action, details);
    // audit stamps the present time, so the entry is backdated afterwards: 48 hours put it 172800
    // seconds ago.
    state.auditLog.update(entry, { time: unixNow() - hoursAgo * HOUR });
  }
}
