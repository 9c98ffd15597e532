/*
 * Runs two organisations on one server and reads the audit log as the administrator of each. Ada
 * adds and deactivates a directory server, Ben tries to delete it in the name of his own
 * organisation, and then both logs and the raw tables are checked.
 */
import assert from 'node:assert/strict';
import { it } from 'node:test';
import { createCompany, createRole, join } from '../company/create';
import { startServer } from '../start';
import { Client, seedTwo } from '../testing';

it("keeps an organisation's directory servers and their audit entries from another's administrator", async (test) => {
  const server = await startServer({ seed: seedTwo });
  test.after(() => server.close());
  const { state } = server;
  const [ada, ben] = await Promise.all(['ada', 'ben'].map((name) => Client.signIn(server, name)));
  for (const { user } of [ada, ben]) {
    // Ada's organisation gets id 2 and Ben's 3, as the seed holds 1 and the loop keeps their
    // order; the calls below rely on it.
    const { id } = createCompany(state, { name: `Own ${user.id}`, manager_id: user.id });
    const role = createRole(state, id, 'Admin', ['admin_edit_ldap_settings', 'admin_access_auditlog']);
    join(state, id, user.id, [role.id]);
  }
  const logOf = async (client: Client, category = '[]') => {
    // An empty category list filters nothing, and 2 ** 32 lies beyond the present time in seconds.
    const form = { time_from: 0, time_to: 2 ** 32, category, sorting: '["time_desc"]', offset: 0, limit: 9 };
    const { payload } = await client.call('/manage/list_auditlog', form);
    return payload.auditlog.map(({ action }: { action: string }) => action);
  };

  await ada.call('/connections/add', {
    ...{ company_id: 2, host: 'directory.example', port: 389, type: 'ldap', dc: 'dc=example' },
    ...{ read_user_name: 'reader', read_password: 'top secret' },
  });
  await ada.call('/connections/deactivateserver', { company_id: 2, server_id: 1 });
  const { status } = await ben.call('/connections/delete', { company_id: 3, server_id: 1 });

  assert.equal(status.short_message, 'invalid_value');
  assert.deepEqual(await logOf(ada), ['deactivate_ldap_server', 'add_ldap_server']);
  assert.deepEqual(await logOf(ada, '["channel"]'), []);
  // Ben's refused deletion leaves no entry either.
  assert.deepEqual(await logOf(ben), []);
  assert.doesNotMatch(JSON.stringify([state.auditLog.all(), state.directories.all()]), /top secret/);
});
