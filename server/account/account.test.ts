/*
 * Checks over real calls to a started server what an organisation's rules forbid its members, and
 * what a deleted account still shows to others. Each test starts its own server with two seeded
 * users and changes the company's settings directly in the state.
 */
import assert from 'node:assert/strict';
import { it } from 'node:test';
import { startServer } from '../start';
import { Client, seedTwo, silent } from '../testing';

it("a member cannot get round the organisation's rules for addresses and new-device mails", async (t) => {
  const server = await startServer({ seed: seedTwo, log: silent });
  t.after(() => server.close());
  const company = server.state.companies.find(() => true)!;
  server.state.companies.update(company, {
    domains: ['example.org'],
    settings: {
      ...company.settings,
      company_domains_act_as_whitelist_for_emailaddress: true,
      force_device_notifications: true,
    },
  });
  const ben = await Client.signIn(server, 'ben');

  // The last entry is the expected refusal, and null means that the call succeeds. Both paths are
  // tried with a forbidden and an allowed value, so a rule that refused everything would fail too:
  // notifications may be switched on, but not off.
  for (const [path, fields, refusal] of [
    ['/account/change_email', { email: 'ben@not-example.org' }, 'emailaddress_domain_error'],
    ['/account/change_email', { email: 'okri@example.org' }, null],
    ['/account/toggle_device_notifications', { status: false }, 'no_permission'],
    ['/account/toggle_device_notifications', { status: true }, null],
  ] as const) {
    const { status } = await ben.call(path, fields);
    assert.equal(status.value === 'OK' ? null : status.short_message, refusal, JSON.stringify(fields));
  }
});

// The conversation is made before the deletion, so Ben is still listed as a member afterwards. His
// id stays, while his name and last login must not appear.
it('leaves others nothing of a deleted account by which they could tell whose it was', async (t) => {
  const server = await startServer({ seed: seedTwo, log: silent });
  t.after(() => server.close());
  const [ada, ben] = await Promise.all(['ada', 'ben'].map((name) => Client.signIn(server, name)));
  const company = server.state.companies.find(() => true)!;
  server.state.companies.update(company, { settings: { ...company.settings, self_deletion: true } });
  const members = JSON.stringify([ada, ben].map(({ user }) => ({ id: user.id, key: null })));
  const made = await ada.call('/message/createEncryptedConversation', { members, unique_identifier: 'talk' });

  assert.equal((await ben.call('/account/delete')).payload.success, true);
  const { payload } = await ada.call('/message/conversation', {
    conversation_id: made.payload.conversation.id,
  });
  const [member] = payload.conversation.members;
  assert.equal(member.id, ben.user.id);
  assert.doesNotMatch(JSON.stringify(member), /ben|okri/i);
  assert.equal(member.last_login, null);
});
