/*
 * Adds three sample directory servers to the first organisation: two active ones of different
 * types and one switched off after a failed connection. Together they give the list each state to
 * show.
 */
import type { Demo } from '../demo/demo';
import { unixNow } from '../kernel/clock';
import { withoutPassword } from '../kernel/unused-password';

export function addDirectories({ state }: Demo): void {
  // At least one organisation has to exist by now, since its id is read straight from the first
  // entry.
  const [{ id: company_id }] = state.companies.all();
  // Only the varying values stand in the rows. An active server gets a last_connect of 900 before
  // now, the inactive one null.
  for (const [server, server_type, mandatory_group, is_active, status] of [
    ['directory.norrvik.example', 'ldap', 'messenger', true, 'ok'],
    ['dc1.plants.norrvik.example', 'active-directory', 'field-service', true, 'ok'],
    ['old-directory.norrvik.example', 'ldap', '', false, 'connection_failed'],
  ] as const)
    state.directories.add({
      company_id,
      is_active,
      status,
      last_connect: is_active ? unixNow() - 900 : null,
      settings: {
        ...{ server, server_type, mandatory_group, schema: 'ldaps://', port: 636 },
        domain_component: 'dc=norrvik,dc=example',
        read_username: 'cn=reader,dc=norrvik,dc=example',
        read_password: withoutPassword('given'),
        filter_specific_user: '(mail=[[EMAIL]])',
        attribute_group_name: 'cn',
        group_roles: [],
        ...{ ldap_groups_settings: 'use', user_delete_method: 'quarantine' },
        ...{ encrypt_channels: true, use_filter_on_user_groups: true, use_description_as_name: true },
      },
    });
}
