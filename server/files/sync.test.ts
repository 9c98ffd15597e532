/*
 * Checks the file sync from the side of its clients: chunked uploads, the list of changes, one
 * path per device, and the switch for the tool. Two clients of the same user stand for two
 * devices, and a third belongs to another user. `send` builds the upload form by hand, since it
 * carries a file, while the other requests go through `Client`. The last test switches the tool
 * off in every company, so tests that bind folders must stand before it.
 */
import assert from 'node:assert/strict';
import { createHash, randomBytes, randomUUID } from 'node:crypto';
import { after, it } from 'node:test';
import { memberOf, placeOfChat } from '../chats/tables';
import { demoAccounts } from '../demo/demo';
import { startServer } from '../start';
import { Client, silent } from '../testing';
import { CHUNK_BYTES } from './upload.paths';

const server = await startServer({ log: silent });
after(() => server.close());
const { state } = server;
/**
 * Index 0 appears twice: `desk` and `laptop` are separate sign-ins of one account, hence two
 * devices of one user.
 */
const [desk, laptop, mara] = await Promise.all(
  [0, 0, 1].map((index) => Client.signIn(server, demoAccounts[index].email, demoAccounts[index].password)),
);
/**
 * Spread into the forms below, which name the storage by these two fields.
 */
const personal = { type: 'personal', type_id: desk.user.id };

/**
 * Random names keep folders of different tests apart.
 */
const makeFolder = async (parent_id = 0, owner = personal): Promise<number> =>
  (await desk.call('/folder/create', { folder_name: randomUUID(), parent_id, ...owner })).payload.folder.id;

/**
 * Returns the syncs of the folder as this client is shown them, which the tests compare directly.
 */
const bind = async (who: Client, folder_id: number, path: string, path_exists = true) =>
  (await who.call('/folder/set_sync_status', { folder_id, path, path_exists })).payload.folder.syncs;

/** The stored file, true, or the code of the refusal. */
async function send(
  folder: number,
  content: Buffer<ArrayBuffer>,
  number = 1,
  identifier: string = randomUUID(),
) {
  // Chunks count from 1. For content of CHUNK_BYTES + 1, number 2 cuts out the single last byte.
  const chunk = content.subarray((number - 1) * CHUNK_BYTES, number * CHUNK_BYTES);
  // The sizes describe the whole content even when one chunk is sent. Empty content gives 0 as the
  // number of chunks.
  const fields = {
    ...{ resumableChunkNumber: number, resumableChunkSize: CHUNK_BYTES, resumableType: 'text/plain' },
    ...{ resumableCurrentChunkSize: chunk.length, resumableTotalSize: content.length },
    ...{ resumableIdentifier: identifier, resumableFilename: 'a.txt', resumableRelativePath: 'a.txt' },
    ...{ resumableTotalChunks: Math.ceil(content.length / CHUNK_BYTES), folder, ...personal },
    ...{ client_key: desk.clientKey, device_id: desk.deviceId, encrypted: false },
  };
  const body = new FormData();
  // Form fields are text, so false arrives as the word 'false', the one value the route accepts
  // for `encrypted`.
  for (const [name, value] of Object.entries(fields)) body.set(name, String(value));
  body.set('file', new Blob([chunk]), 'a.txt');
  const response = await fetch(`${server.url}/file/upload`, { method: 'POST', body });
  const { status, payload } = (await response.json()) as Awaited<ReturnType<Client['call']>>;
  // A last chunk is answered with the file, an earlier one only with true.
  return status.value === 'OK' ? (payload.file ?? payload.success) : status.short_message;
}

it('takes an upload once however often a chunk is repeated, and keeps a namesake beside it', async () => {
  const folder_id = await makeFolder();
  // One byte more than a chunk makes exactly two chunks.
  const content = randomBytes(CHUNK_BYTES + 1);
  // Shaped like a path on purpose: the server hashes the identifier before it becomes a name on
  // disk.
  const identifier = '../../outside';
  // Only chunk 1 can begin an upload, so chunk 2 finds none.
  assert.equal(await send(folder_id, content, 2, identifier), 'upload_context_not_found');
  assert.equal(await send(folder_id, content, 1, identifier), true);
  // A different total size under the same identifier is refused, yet the upload begun before stays
  // usable, as the next step shows.
  assert.equal(await send(folder_id, randomBytes(CHUNK_BYTES + 2), 2, identifier), 'invalid_value');
  const { id } = await send(folder_id, content, 2, identifier);
  // The repeated last chunk must return the file already stored, not a second one.
  assert.equal((await send(folder_id, content, 2, identifier)).id, id);
  // An empty file under a new identifier, sent as chunk 1 with 0 bytes. It has the same name as
  // the first.
  await send(folder_id, Buffer.alloc(0));

  const { files } = (await desk.call('/folder/get_recursive', { folder_id, ...personal })).payload.content;
  // Both files are called 'a.txt', so only the hashes tell that the first was kept and the empty
  // one added.
  assert.deepEqual(
    files.map(({ name, md5 }: Record<string, string>) => [name, md5]),
    [content, ''].map((bytes) => ['a.txt', createHash('md5').update(bytes).digest('hex')]),
  );
});

it('lists what changed below a synced folder since its tree was read, moves out of it included', async () => {
  const [root, elsewhere] = [await makeFolder(), await makeFolder()];
  const inner = await makeFolder(root);
  // Bound before the upload, so anything noted about the upload has an id no higher than the one
  // returned with the tree and is missing from the later list.
  const [{ id: sync_id }] = await bind(desk, root, '/desk');
  const { id: file_id } = await send(inner, randomBytes(1));
  const { content, last_sync_change_id } = (
    await desk.call('/folder/get_recursive', { folder_id: root, ...personal })
  ).payload;
  assert.equal(content.folders[0].files[0].id, file_id);

  await desk.call('/file/rename', { file_id, name: 'b.txt' });
  // The move out of the synced folder is still listed, because the change is matched with the
  // former parent as well.
  await laptop.call('/file/move', { file_id, parent_id: elsewhere });
  // The file now lies outside `root`, so this deletion must not appear in the list.
  await desk.call('/file/delete', { file_id });
  // A change of a folder carries 0 as the file id, and a change of a file carries 0 as the folder
  // id.
  await desk.call('/folder/move', { folder_id: inner, parent_id: elsewhere });
  const { sync_changes } = (await desk.call('/folder/list_sync_changes', { sync_id, last_sync_change_id }))
    .payload;
  assert.deepEqual(
    sync_changes.map((change: Record<string, unknown>) => [
      change['action'],
      change['file_id'],
      change['folder_id'],
    ]),
    [
      ['rename', file_id, 0],
      ['move', file_id, 0],
      ['move', 0, inner],
    ],
  );

  // Deleting the folder also ends the sync bound to it.
  await desk.call('/folder/delete', { folder_id: root });
  assert.deepEqual((await desk.call('/folder/list_syncs')).payload.syncs, []);
});

it('keeps one path for each device, shown to its user only and only while they may read the folder', async () => {
  // The channel needs both as members, so that Mara can first bind its folder and then lose her
  // access.
  const channel = state.channels.find(
    (one) =>
      one.type === 'closed' && [desk, mara].every(({ user }) => memberOf(state, placeOfChat(one), user.id)),
  )!;
  const folder_id = await makeFolder(0, { type: 'channel', type_id: channel.id });
  const [{ id: sync_id }] = await bind(mara, folder_id, '/mara');
  await bind(desk, folder_id, '/old');
  await bind(desk, folder_id, '/new');
  // '/old' was replaced by '/new', so this report matches no sync and changes nothing.
  await bind(desk, folder_id, '/old', false);
  await bind(laptop, folder_id, '/laptop');
  // The path is the one bound, so here only the flag changes. Mara's sync of the same folder must
  // not show up in the answer.
  const syncs = await bind(laptop, folder_id, '/laptop', false);
  assert.deepEqual(
    syncs.map(({ path, path_exists }: Record<string, unknown>) => [path, path_exists]),
    [
      ['/new', true],
      ['/laptop', false],
    ],
  );

  // Removing her from the channel leaves her sync in place, and the next two requests try what she
  // can still do with it.
  state.chatMembers.delete(memberOf(state, placeOfChat(channel), mara.user.id)!.id);
  const { status } = await mara.call('/folder/list_sync_changes', { sync_id, last_sync_change_id: 0 });
  assert.equal(status.short_message, 'no_permission');
  // She may end the sync, but gets back only the id that she sent.
  assert.deepEqual((await mara.call('/folder/delete_sync', { folder_id, sync_id })).payload, {
    folder: { id: folder_id },
  });
});

it('binds no folder once the tool is switched off', async () => {
  const modules = async () => (await desk.call('/users/me')).payload.user.marketplace_modules;
  assert.ok((await modules()).includes('sync'));
  // Affects the user's list of tools through every company at once.
  for (const company of state.companies.all()) state.companies.update(company, { marketplace_modules: [] });
  assert.deepEqual(await modules(), []);
  // Creating the folder still works, so the refusal comes from the binding alone.
  const { status } = await desk.call('/folder/set_sync_status', {
    folder_id: await makeFolder(),
    path: '/a',
  });
  assert.equal(status.short_message, 'no_permission');
});
