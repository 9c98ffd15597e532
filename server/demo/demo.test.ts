/*
 * Runs against one server filled with the quick demo, started before the tests and shared by them,
 * together with a client signed in as the first demo account. The tests go in through the client
 * or look straight into `server.state`: they open encrypted messages and a file, check the times
 * of messages, and compare unread counts.
 */
import assert from 'node:assert/strict';
import { createDecipheriv, createPrivateKey, privateDecrypt } from 'node:crypto';
import { after, before, it } from 'node:test';
import { startServer, type RunningServer } from '../start';
import { checkChatKey, keyPairId } from '../keys/tables';
import { Client } from '../testing';
import { demoAccounts, fillQuickDemo } from './demo';

let server: RunningServer;
let lene: Client;
const [{ email, password, keyPassword }] = demoAccounts;

before(async () => {
  server = await startServer({ seed: fillQuickDemo });
  lene = await Client.signIn(server, email, password);
});
after(() => server.close());

/**
 * `final` throws when the padding does not fit, so a wrong key mostly fails here instead of giving
 * garbage.
 */
const decrypt = (key: Buffer, iv: string, content: Buffer) => {
  const cipher = createDecipheriv('aes-256-cbc', key, Buffer.from(iv, 'hex'));
  return Buffer.concat([cipher.update(content), cipher.final()]);
};

it('holds encrypted chats that open with the printed key password and nothing else', async () => {
  const { channels } = (await lene.call('/channels/subscripted', { company: 1 })).payload;
  const channel = channels.find(({ name }: { name: string }) => name === 'control-room');
  const { messages } = (
    await lene.call('/message/content', {
      ...{ source: 'channel', channel_id: channel.id, limit: 1000, offset: 0, order_by_timestamp: 'DESC' },
      ...{ preview: true, fields: '', only_messages_having_files: false },
    })
  ).payload;
  // The plain word must not appear anywhere in what the server answers.
  assert.ok(!JSON.stringify(messages).includes('gateway'));

  // The stored private key is itself encrypted. The account's key password unlocks it, and it in
  // turn decrypts the member's copy of the channel key.
  const stored = server.state.keyPairs.get(keyPairId(lene.user.id, 'encryption', 'pem'))!;
  const pem = (JSON.parse(stored.private_key) as { private: string }).private;
  const privateKey = createPrivateKey({ key: pem, passphrase: keyPassword });
  const chatKey = privateDecrypt({ key: privateKey, oaepHash: 'sha1' }, Buffer.from(channel.key, 'base64'));
  const texts = messages
    .filter((message: any) => message.text)
    .map((message: any) => decrypt(chatKey, message.iv, Buffer.from(message.text, 'hex')).toString());
  assert.ok(texts.some((text: string) => text.includes('gridlink migrate --site east --dry-run')));
  // Refuses when the signature is not the sender's.
  checkChatKey(
    server.state,
    channel.key_sender,
    { key: channel.key, signature: channel.key_signature, expiry: null },
    channel.unique_identifier,
    null,
  );

  const [file] = messages.findLast((message: any) => message.has_file_attached).files;
  const form = new FormData();
  form.set('client_key', lene.clientKey);
  form.set('device_id', lene.deviceId);
  const download = () => fetch(`${server.url}/file/download?id=${file.id}`, { method: 'POST', body: form });
  const content = Buffer.from(await (await download()).arrayBuffer());
  // Two steps: the chat key opens the file's own key, which then opens the content.
  const fileKey = decrypt(chatKey, file.keys[0].iv, Buffer.from(file.keys[0].key, 'hex'));
  // A PNG begins with one byte followed by the letters `PNG`, hence bytes 1 to 3.
  assert.equal(decrypt(fileKey, file.e2e_iv, content).subarray(1, 4).toString(), 'PNG');
  // `download` sends the same form object, so the second call carries the changed key.
  form.set('client_key', 'guessed');
  assert.equal((await download()).status, 403);
});

it('is alive: nothing lies in the future, and the last lines are fresh', () => {
  const now = Date.now() / 1000;
  const times = server.state.messages.all().map(({ time }) => time);
  assert.ok(Math.max(...times) <= now);
  assert.ok(now - Math.max(...times) < 24 * 3600);
  assert.ok(now - Math.min(...times) > 20 * 24 * 3600);
});

it('counts for each organisation what is unread in its channels', async () => {
  const { companies } = (await lene.call('/company/member', {})).payload;
  for (const { id, unread_messages } of companies) {
    const { channels } = (await lene.call('/channels/subscripted', { company: id })).payload;
    const unread = channels.reduce((sum: number, channel: any) => sum + channel.unread, 0);
    assert.equal(unread_messages, unread);
  }
  // Without this the comparisons would also pass with nothing unread at all.
  assert.ok(companies[0].unread_messages > 0);
});
