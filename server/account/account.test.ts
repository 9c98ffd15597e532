import assert from 'node:assert/strict';
import { it } from 'node:test';
import { startServer } from '../start';
import { Client, PASSWORD, post, seedTwo, silent } from '../testing';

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

it('changes an address only once the new one is confirmed, and tells the old one', async (t) => {
  const mails: string[] = [];
  const server = await startServer({ seed: seedTwo, log: (line) => mails.push(line) });
  t.after(() => server.close());
  const [ada, ben] = await Promise.all(['ada', 'ben'].map((name) => Client.signIn(server, name)));
  const change = async (client: Client, email: string) => {
    const { status } = await client.call('/account/change_email', { email });
    const [proof, notice] = mails.splice(0);
    return { code: status.short_message, proof, notice, link: /http\S+/.exec(proof)?.[0] ?? '' };
  };
  const opens = async (email: string) =>
    (await post(server, '/register/auth', { email, password: PASSWORD })).status.value === 'OK';

  const mistyped = await change(ada, 'adda@example.org');
  assert.match(mistyped.proof, /^Mail to adda@example.org: .*adda@example.org yours/);
  assert.match(mistyped.notice, /^Mail to ada@example.org: .*Forgot account password/);
  assert.deepEqual([await opens('ada@example.org'), await opens('adda@example.org')], [true, false]);

  const [right, taken] = [await change(ada, 'a@example.org'), await change(ben, 'a@example.org')];
  const statuses = [];
  for (const { link } of [mistyped, right, taken]) statuses.push((await fetch(link)).status);
  assert.deepEqual(statuses, [410, 200, 410]);
  assert.deepEqual([await opens('ada@example.org'), await opens('a@example.org')], [false, true]);

  for (let count = 0; count < 9; count++) await change(ben, `${count}@example.org`);
  assert.equal((await change(ben, 'one-more@example.org')).code, 'limit_reached');
});

it('gives an account back to whoever had its address before a borrowed session changed it', async (t) => {
  const mails: string[] = [];
  const server = await startServer({ seed: seedTwo, log: (line) => mails.push(line) });
  t.after(() => server.close());
  const ada = await Client.signIn(server, 'ada');
  const move = async (client: Client, email: string) => {
    mails.length = 0;
    await client.call('/account/change_email', { email });
    const link = /http\S+/.exec(mails[0])![0];
    return async () => (await fetch(link)).status;
  };
  const reset = async (email: string, password: string) => {
    mails.length = 0;
    await post(server, '/auth/reset_password', { email });
    const token =
      mails
        .find((line) => line.startsWith(`Mail to ${email}: `))
        ?.split('/')
        .at(-1) ?? '';
    const form = { token, password, password_repeat: password };
    return (await post(server, '/auth/change_password', form)).status.short_message;
  };

  for (const email of ['thief@example.org', 'thief-too@example.org'])
    assert.equal(await (await move(ada, email))(), 200);
  assert.equal(await reset('thief-too@example.org', 'password of a thief'), '');
  assert.equal(await reset('ada@example.org', 'a new password'), '');
  const owner = await Client.signIn(server, 'ada', 'a new password');
  assert.equal(await reset('thief-too@example.org', 'password of a thief'), 'invalid_token');

  // A new password ends what somebody has asked for before.
  const first = await move(owner, 'thief@example.org');
  await reset('ada@example.org', PASSWORD);
  assert.equal(await first(), 410);
  const again = await Client.signIn(server, 'ada');
  const second = await move(again, 'thief@example.org');
  const change = { old_password: PASSWORD, new_password: 'one more password' };
  assert.equal((await again.call('/account/change_password', change)).status.value, 'OK');
  assert.equal(await second(), 410);

  // After a while, the former mailbox may be somebody else's.
  assert.equal(await (await move(again, 'new@example.org'))(), 200);
  const { users } = server.state;
  const user = users.get(again.user.id)!;
  users.update(user, { former_email: { ...user.former_email!, expiry: 1 } });
  assert.equal(await reset('ada@example.org', PASSWORD), 'invalid_token');
});
