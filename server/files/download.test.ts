import assert from 'node:assert/strict';
import { after, it } from 'node:test';
import { demoAccounts } from '../demo/demo';
import { startServer } from '../start';
import { Client, silent } from '../testing';

const server = await startServer({ log: silent });
after(() => server.close());
const { state } = server;
const lene = await Client.signIn(server, demoAccounts[0].email, demoAccounts[0].password);
const file = state.files.find(({ encrypted, owner_id }) => encrypted && owner_id !== lene.user.id)!;

it('serves a file whole or in a range', async () => {
  const whole = Buffer.from(await (await lene.download(file.id)).arrayBuffer());
  assert.equal(whole.length, file.size_byte);
  const cases: [range: string, status: number, bytes: Buffer][] = [
    ['bytes=10-19', 206, whole.subarray(10, 20)],
    ['bytes=100-', 206, whole.subarray(100)],
    ['bytes=-16', 206, whole.subarray(-16)],
    ['bytes=5-99999999', 206, whole.subarray(5)],
    [`bytes=${whole.length}-`, 416, Buffer.alloc(0)],
    ['lines=1-2', 200, whole],
  ];
  for (const [range, status, bytes] of cases) {
    const response = await lene.download(file.id, { Range: range });
    assert.equal(response.status, status, range);
    assert.ok(bytes.equals(Buffer.from(await response.arrayBuffer())), range);
  }
});

it("lets no member replace the key of another's file", async () => {
  const { target, target_id, key } = state.fileKeysByFile.first(file.id)!;
  await lene.call('/security/set_file_access_key', {
    file_id: file.id,
    target,
    target_id,
    key: '00',
    iv: '00',
  });
  assert.equal(state.fileKeysByFile.first(file.id)!.key, key);
});
