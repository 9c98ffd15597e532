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
