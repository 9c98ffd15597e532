/*
 * Runs chunked uploads against a real server in this same process, so that tests can also read and
 * alter its `state` directly, for instance to age an upload or shrink a quota. `begin` opens an
 * upload as ada, `send` posts one chunk of it, and a download shows what was stored. The tests
 * share one server and run one after another, so files, unfinished uploads and the quota of
 * company 1 carry over. Those that measure room therefore delete the stored files first.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { open, type FileHandle } from 'node:fs/promises';
import { after, it } from 'node:test';
import { unixNow } from '../kernel/clock';
import { startServer } from '../start';
import { Client, seedTwo, silent } from '../testing';
import { CHUNK_BYTES } from './upload.paths';

const server = await startServer({ seed: seedTwo, log: silent });
after(() => server.close());
const { state } = server;
const [ada, ben] = await Promise.all(['ada', 'ben'].map((name) => Client.signIn(server, name)));

/**
 * `fields` is spread last, so a test can override any value, even the computed count: 2 *
 * CHUNK_BYTES + 16 bytes would give 3 chunks, where the first test asks for 2.
 */
const begin = (filesize: number, fields = {}) =>
  ada.call('/file/create_upload_context', {
    ...{ filename: 'Plan.bin', mime: 'application/octet-stream', filesize, chunk_size: CHUNK_BYTES },
    ...{ folder_type: 'personal', folder_type_id: ada.user.id, folder_id: 0 },
    num_total_chunks: Math.ceil(filesize / CHUNK_BYTES),
    ...fields,
  });

/** The stored file, true, or the code of the refusal. */
async function send(identifier: string, number: number, bytes: Buffer<ArrayBuffer>, who = ada) {
  const body = new FormData();
  const fields = { client_key: who.clientKey, device_id: who.deviceId, identifier };
  const chunk = { current_chunk_number: number, current_chunk_size: bytes.length };
  for (const [name, value] of Object.entries({ ...fields, ...chunk })) body.set(name, String(value));
  body.set('-', new Blob([bytes]), 'tes');
  const response = await fetch(`${server.url}/file/upload_chunk`, { method: 'POST', body });
  const { status, payload } = (await response.json()) as Awaited<ReturnType<Client['call']>>;
  return status.value === 'OK' ? (payload.file ?? payload.success) : status.short_message;
}

it('assembles a file from chunks in order, whichever of them are repeated', async () => {
  // The last chunk takes the remainder and may exceed CHUNK_BYTES, here by 16 bytes. An earlier
  // chunk that is even one byte short is refused.
  const [first, last] = [randomBytes(CHUNK_BYTES), randomBytes(CHUNK_BYTES + 16)];
  const { identifier } = (await begin(first.length + last.length, { num_total_chunks: 2 })).payload;
  assert.equal(await send(identifier, 2, last), 'invalid_value', 'a gap');
  assert.equal(await send(identifier, 1, first.subarray(1)), 'invalid_value', 'a short chunk');
  assert.equal(await send(identifier, 1, first, ben), 'upload_context_not_found', "another's upload");
  assert.equal(await send(identifier, 1, randomBytes(CHUNK_BYTES)), true);
  // Must replace the random bytes just accepted as chunk 1: the final comparison with `first`
  // fails if those survive.
  assert.equal(await send(identifier, 1, first), true);

  // Two simultaneous copies of the finishing chunk must both be answered with the same file, not
  // create a second one.
  const [file, again] = await Promise.all([send(identifier, 2, last), send(identifier, 2, last)]);
  assert.equal(again.id, file.id);
  assert.equal(await send(identifier, 1, randomBytes(CHUNK_BYTES)), 'invalid_value', 'a change afterwards');
  const stored = Buffer.from(await (await ada.download(file.id)).arrayBuffer());
  assert.ok(stored.equals(Buffer.concat([first, last])));
});

it('stores all of a chunk of which the disk takes only some at a time', async (test) => {
  // Opened only to reach the prototype that file handles share, as the class itself is not
  // exported.
  const handle = await open(import.meta.filename);
  await handle.close();
  const files = Object.getPrototypeOf(handle) as FileHandle;
  const write = files.write as (...args: unknown[]) => unknown;
  // Not an arrow function, because `this` has to be the handle being written. With 7 bytes at most
  // per call, 20 bytes take three writes of 7, 7 and 6.
  const writeSome = function (this: FileHandle, bytes: Uint8Array, from: number, size: number, at: number) {
    return write.call(this, bytes, from, Math.min(size, 7), at);
  };
  // The mock belongs to this test's context and is undone when the test ends, so later tests write
  // normally.
  test.mock.method(files, 'write', writeSome as typeof write);
  const bytes = randomBytes(20);
  const file = await send((await begin(20)).payload.identifier, 1, bytes);
  assert.deepEqual(Buffer.from(await (await ada.download(file.id)).arrayBuffer()), bytes);
});

it('forgets an upload that was left for a day, with its chunks', async () => {
  const { identifier } = (await begin(10)).payload;
  // Zero is the start of Unix time, far more than a day ago.
  state.uploadContexts.update(state.uploadContexts.get(identifier)!, { last_used: 0 });
  assert.equal(await send(identifier, 1, randomBytes(10)), 'upload_context_not_found');
  await begin(10);
  assert.equal(existsSync(state.partialUploadPath(identifier)), false);
});

it('keeps to the quota, also for uploads that began side by side', async () => {
  for (const { id } of state.files.all()) state.files.delete(id);
  // The quota counts units of 1024 bytes: 4096 bytes exceed 3 of them, while 2048 fit.
  state.companies.update(state.companies.get(1)!, { quota: 3 });
  assert.equal((await begin(4096)).status.short_message, 'quota_exceeded');
  assert.equal((await begin(1, { num_total_chunks: 9 })).status.short_message, 'invalid_value');
  // Each fits alone, so both may begin. Once the first is stored, the second would bring the total
  // to 4 of 3 and is refused at its chunk.
  const [one, two] = [(await begin(2048)).payload, (await begin(2048)).payload];
  assert.equal((await send(one.identifier, 1, randomBytes(2048))).size_byte, 2048);
  assert.equal(await send(two.identifier, 1, randomBytes(2048)), 'quota_exceeded');

  // A beginning takes room as well, until it was left for a while and somebody needs the room.
  state.companies.update(state.companies.get(1)!, { quota: (2 * CHUNK_BYTES) / 1024 });
  const big = randomBytes(CHUNK_BYTES);
  const [left, next] = [(await begin(1.5 * CHUNK_BYTES)).payload, (await begin(1.5 * CHUNK_BYTES)).payload];
  assert.equal(await send(left.identifier, 1, big), true);
  assert.equal(await send(next.identifier, 1, big), 'quota_exceeded');
  const paused = (await begin(1)).payload;
  // Both uploads are now idle, `left` for longer. Dropping it alone makes enough room for `next`,
  // so `paused` must keep its partial file.
  for (const [{ identifier }, seconds] of [
    [left, 700],
    [paused, 601],
  ] as const)
    state.uploadContexts.update(state.uploadContexts.get(identifier)!, { last_used: unixNow() - seconds });
  assert.equal(await send(next.identifier, 1, big), true);
  const areLeft = [left, paused].map(({ identifier }) => existsSync(state.partialUploadPath(identifier)));
  assert.deepEqual(areLeft, [false, true], 'only as much makes way as must');
});

it('lets an upload that is begun anew replace its own beginning', async () => {
  for (const { id } of state.files.all()) state.files.delete(id);
  for (const { id } of state.uploadContexts.all()) state.uploadContexts.delete(id);
  state.companies.update(state.companies.get(1)!, { quota: (2 * CHUNK_BYTES) / 1024 });
  const [first, last] = [randomBytes(CHUNK_BYTES), randomBytes(CHUNK_BYTES / 2)];
  const [cancelled, other] = [(await begin(1.5 * CHUNK_BYTES)).payload, { filename: 'Other.bin' }];
  assert.equal(await send(cancelled.identifier, 1, first), true);
  assert.equal((await begin(1.5 * CHUNK_BYTES, other)).status.short_message, 'quota_exceeded');
  // Same name, size and folder as the cancelled upload, so it takes over that one's room. Under
  // another name, 1.5 more chunks were too much for a quota of 2.
  const again = (await begin(1.5 * CHUNK_BYTES)).payload;
  assert.equal(await send(again.identifier, 1, first), true);
  assert.equal((await send(again.identifier, 2, last)).size_byte, 1.5 * CHUNK_BYTES);
});

it('stores what fits of uploads that run side by side', async () => {
  for (const { id } of state.files.all()) state.files.delete(id);
  for (const { id } of state.uploadContexts.all()) state.uploadContexts.delete(id);
  // Room for four chunks, while three uploads of two chunks each want six.
  state.companies.update(state.companies.get(1)!, { quota: (4 * CHUNK_BYTES) / 1024 });
  const uploads: string[] = [];
  for (let begun = 0; begun < 3; begun++) uploads.push((await begin(2 * CHUNK_BYTES)).payload.identifier);
  const chunk = randomBytes(CHUNK_BYTES);
  // Each round is awaited because chunk 2 is refused before chunk 1. Refusals are ignored here and
  // only finished files count. If merely the received chunks took room, round one could fill 3 of
  // 4 places and leave space to finish just one file, not two.
  for (const number of [1, 2])
    await Promise.all(uploads.map((identifier) => send(identifier, number, chunk)));
  assert.equal(state.files.size, 2);
});
