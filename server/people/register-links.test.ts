/*
 * Starts a server, signs two demo accounts in and checks over client calls how far an inviter's
 * rights go. Roles and settings are written straight into the server's state, while links are
 * made, listed and deleted by calls. The steps build on each other: the list and the deletion need
 * the links that were created before them.
 */
import assert from 'node:assert/strict';
import { it } from 'node:test';
import { startServer } from '../start';
import { Client, silent } from '../testing';
import { createRole } from '../company/create';
import { membershipOf } from '../company/tables';
import { demoAccounts } from '../demo/demo';
import { unixNow } from '../kernel/clock';

it('an inviter gets no key for a role above their own, and nobody leaves where that is forbidden', async (t) => {
  const server = await startServer({ log: silent });
  t.after(() => server.close());
  const { state } = server;
  const [manager, inviter] = await Promise.all(
    demoAccounts.slice(0, 2).map(({ email, password }) => Client.signIn(server, email, password)),
  );
  const company = state.companies.find(({ manager_id }) => manager_id === manager.user.id)!;
  const company_id = company.id;
  const own = createRole(state, company_id, 'Inviter', ['create_users_by_link']);
  // The new role replaces whatever roles the account had, so that no older permission lets a call
  // through.
  state.memberships.update(membershipOf(state, inviter.user.id, company_id)!, { role_ids: [own.id] });
  const above = createRole(state, company_id, 'Above', ['admin_delete_users']);
  const restricted = createRole(state, company_id, 'Guest', ['restriction_login_web']);
  const create = (client: Client, role_id: number) =>
    client.call('/users/create_register_link', { company_id, role_id, expiry: unixNow() + 60 });

  assert.equal((await create(inviter, above.id)).status.short_message, 'no_permission');
  const hidden = (await create(manager, above.id)).payload.link;
  const { key } = (await create(inviter, restricted.id)).payload.link;
  // The manager's link exists too by now, so a single key in the list shows that it is kept from
  // the inviter.
  const { links } = (await inviter.call('/users/list_register_link', { company_id })).payload;
  assert.deepEqual(
    links.map((link: { key: string }) => link.key),
    [key],
  );
  // The answer is not looked at: the record that is still in the table is the proof.
  await inviter.call('/users/delete_register_link', { company_id, link_id: hidden.id });
  assert.ok(state.registerLinks.get(hidden.id));

  state.companies.update(company, { settings: { ...company.settings, self_deletion: false } });
  assert.equal((await inviter.call('/company/quit', { company_id })).status.short_message, 'no_permission');
});
