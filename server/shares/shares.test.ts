/*
 * Drives public share links from both sides: a signed-in client creates and changes them through
 * the API, while plain requests without a session play the visitor. One server with one state
 * serves the whole run, and several tests share the link of the same text file, so their order
 * counts. The last test forbids links for a company, so a test that needs a new link has to come
 * before it.
 */
import assert from 'node:assert/strict';
import { type EventEmitter, once } from 'node:events';
import { request } from 'node:http';
import { after, it } from 'node:test';
import { demoAccounts } from '../demo/demo';
import { networkOf } from '../kernel/network';
import { startServer } from '../start';
import { Client, silent } from '../testing';

const server = await startServer({ log: silent });
after(() => server.close());
const { state } = server;
const lene = await Client.signIn(server, demoAccounts[0].email, demoAccounts[0].password);
const own = state.files.filter(({ owner_id }) => owner_id === lene.user.id);
const file_id = own.find(({ ext }) => ext === 'txt')!.id;
const create = async (form: Record<string, string | number>) =>
  (await lene.call('/share/create', form)).payload.share;
const statusOf = async (url: string) => (await fetch(url)).status;

it('serves an active link as a download, and no other', async () => {
  // An apostrophe separates the parts of a `filename*` value, and encodeURIComponent leaves it as
  // it is, so this name shows that it is escaped to %27.
  await lene.call('/file/rename', { file_id, name: "Lene's.txt" });
  const { url } = await create({ file_id });
  const response = await fetch(url);
  assert.equal(response.headers.get('content-disposition'), "attachment; filename*=UTF-8''Lene%27s.txt");
  assert.match(await response.text(), /^Radio channels/);
  // The steps build on each other and ask for the same address: reactivating must revive the link
  // that was handed out, not make a new one.
  for (const [path, status] of [
    ['revoke', 404],
    ['reactivate', 200],
    ['delete', 404],
  ] as const) {
    await lene.call(`/share/${path}`, { file_id });
    assert.equal(await statusOf(url), status, path);
  }
});

it('ends the link of a deleted file, though a chat keeps it and another of its name lies there', async () => {
  const file = own.find(({ name }) => name === 'Fault alarm.wav')!;
  const { id: channel_id } = state.channels.find(({ name }) => name === 'canteen')!;
  const message = { encrypted: false, type: 'text', files: `[${file.id}]`, url: '[]' };
  await lene.call('/message/send', { target: 'channel', channel_id, ...message });
  const { url } = await create({ file_id: file.id });
  assert.equal(await statusOf(url), 200);
  const place = { folder_id: file.folder_id, type: 'personal', type_id: lene.user.id };
  // Without this check a failed copy would leave no namesake in the folder, and the test would
  // pass without proving anything.
  assert.ok((await lene.call('/file/copy', { file_id: file.id, ...place })).payload.file);
  await lene.call('/file/delete', { file_id: file.id });
  // The record is still there because the message refers to it, so the 404 below cannot come from
  // a missing record.
  assert.ok(state.files.get(file.id));
  assert.equal(await statusOf(url), 404);
});

it('serves a protected link only after its password', async () => {
  // The leading space belongs to the password: the same words without it get a 403 below.
  const share = await create({ file_id, password: ' open sesame' });
  assert.doesNotMatch(JSON.stringify(share), /hash/);
  const open = (password: string) =>
    fetch(share.url, { method: 'POST', body: new URLSearchParams({ password }) });
  // Another device asks for the address, and knows of no password.
  await create({ file_id });
  assert.match(await (await fetch(share.url)).text(), /type="password"/);
  assert.equal((await open('open sesame')).status, 403);
  assert.match(await (await open(' open sesame')).text(), /^Radio channels/);
  // Of the three requests, the form, the wrong password and the right one, one counts as a view
  // and one as a download.
  const { views, downloads } = (await lene.call('/share/get', { file_id })).payload.share;
  assert.deepEqual([views, downloads], [1, 1]);
});

it('lets a visitor rest after too many wrong passwords, and nobody else', async () => {
  const { url } = await create({ file_id, password: 'open sesame' });
  const open = (password: string, localAddress = '127.0.0.1') =>
    new Promise<number>((resolve, reject) => {
      // Sent as it stands, so callers encode it themselves: `open+sesame` means "open sesame".
      const body = `password=${password}`;
      request(url.replace('localhost', '127.0.0.1'), {
        method: 'POST',
        localAddress,
        headers: { 'Content-Length': body.length },
      })
        .on('response', (answer) => resolve(answer.resume().statusCode!))
        .on('error', reject)
        .end(body);
    });
  // All at once: each must be counted before the next is judged.
  const guesses = await Promise.all(Array.from({ length: 12 }, () => open('guess')));
  // Of 12 guesses ten are judged and refused with 403, and the last two are turned away with 429.
  // Answers come in any order, hence the sorting.
  assert.deepEqual(guesses.sort(), [...Array<number>(10).fill(403), 429, 429]);
  assert.equal(await open('open+sesame'), 429);
  assert.equal(await open('open+sesame', '127.0.0.2'), 200);
  const [wrong] = state.shareLinkGuesses.all();
  // Moves the last guess into the past instead of waiting, after which the first visitor's right
  // password is accepted again.
  state.shareLinkGuesses.update(wrong, { last: wrong.last - 301 });
  assert.equal(await open('open+sesame'), 200);
});

it('refuses a password that is replaced while it arrives', async () => {
  const { url } = await create({ file_id, password: 'former' });
  // `password=former` has 15 bytes. The header makes the server ask for the body, which leaves a
  // moment between the headers and the password.
  const sent = request(url, { method: 'POST', headers: { 'Content-Length': 15, Expect: '100-continue' } });
  sent.flushHeaders();
  await once(sent, 'continue');
  await create({ file_id, password: 'new' });
  const [answer] = await once(sent.end('password=former'), 'response');
  assert.equal(answer.resume().statusCode, 403);
});

it('counts all addresses of one IPv6 network as one visitor', () => {
  // IPv4 addresses stay whole, IPv6 ones keep their first four groups. In the third case `::`
  // stands for a single zero group, since seven others are written out, which gives 2001:db8:0:4.
  for (const [address, network] of [
    ['192.0.2.7', '192.0.2.7'],
    ['2001:db8:1:2:3:4:5:6', '2001:db8:1:2'],
    ['2001:db8::4:5:6:7:8', '2001:db8:0:4'],
    ['::1', '0:0:0:0'],
  ])
    assert.equal(networkOf(address), network);
});

it('closes the file that it was reading when the download of an archive is broken off', async (t) => {
  const folder = state.folders.find(({ name }) => name === 'Projects')!;
  const { url } = await create({ folder_id: folder.id });
  const open = t.mock.method(state.contents, 'open');
  // Contents of 20 MB each keep the server reading long after the first data has arrived, so the
  // break falls in the middle of a file.
  for (const { id } of state.filesBySpace.get(folder.space))
    await state.contents.write(id, Buffer.alloc(20_000_000));
  const download = request(url).end();
  const [answer] = await once(download, 'response');
  await once(answer, 'data');
  // The mock still calls the real `open` and records its promise; the last call belongs to the
  // file opened most recently.
  const handle: unknown = await open.mock.calls.at(-1)!.result;
  download.destroy();
  await once(handle as EventEmitter, 'close');
});

it("serves a folder as an archive, until one of the creator's organisations forbids links", async () => {
  const { url } = await create({ folder_id: state.folders.find(({ name }) => name === 'Projects')!.id });
  // Windows unpacks no file with such a name.
  state.files.update(
    own.find(({ name }) => name === 'Desk plan.png')!,
    { name: 'Desk "plan"?.png' },
  );
  // Both quotes and the question mark become underscores. The `s` flag lets the pattern run across
  // line breaks in the binary data.
  assert.match(await (await fetch(url)).text(), /^PK.*Control room\/Cabling\/Desk _plan__\.png/s);
  const [company] = state.companies.all();
  state.companies.update(company, { settings: { ...company.settings, share_links: false } });
  // The ban also ends links that already exist, not just the making of new ones.
  assert.equal(await statusOf(url), 404);
  assert.equal((await lene.call('/share/create', { file_id })).status.short_message, 'no_permission');
});
