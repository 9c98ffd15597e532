import assert from 'node:assert/strict';
import { it } from 'node:test';
import { demoAccounts } from '../demo/demo';
import { startServer } from '../start';
import { Client, post } from '../testing';

it('prints mails in the words that the organisation has stored, until they are restored', async (test) => {
  const mails: string[] = [];
  const server = await startServer({ log: (line) => mails.push(line) });
  test.after(() => server.close());
  const [{ email, password }, mara, tobias] = demoAccounts;
  const lene = await Client.signIn(server, email, password);
  const store = (name: string, content: string) =>
    lene.call('/server/store_email_template', { company_id: 1, name, content });
  const mailTo = async (address: string) => {
    const request = { auth_type: 'email', email: address, device_id: address, app_name: '<b>\n[[LINK]]' };
    await post(server, '/auth/request', request);
    return mails.at(-1)!;
  };

  await store('auth_request_text', '[[FIRST_NAME]]: [[APP_NAME]] [[UNKNOWN]]');
  await store('auth_request', '\x1b<p>[[APP_NAME]]</p>\r');
  assert.equal(
    await mailTo(mara.email),
    `Mail to ${mara.email}: Mara: <b> [[LINK]] [[UNKNOWN]]\n<p>&lt;b&gt;\n[[LINK]]</p>`,
  );

  for (const name of ['auth_request', 'auth_request_text'])
    await lene.call('/server/restore_email_template', { company_id: 1, name });
  assert.match(await mailTo(tobias.email), /Approve your login: http\S+$/);
});
