/*
 * Sends requests as two signed-in demo users to one running server, then checks the answers and
 * the server's own tables. Ids for the requests are looked up in `state` or added to it directly,
 * so a test can set up roles, quotas and files without a request for each. All tests share this
 * state and run in the order written: the file renamed in the first is sent, copied and deleted in
 * the second. The last one deletes Mara's account, so nothing that needs her can follow it.
 */
import assert from 'node:assert/strict';
import { after, it } from 'node:test';
import { memberOf, placeOfChat } from '../chats/tables';
import { demoAccounts } from '../demo/demo';
import { startServer } from '../start';
import { Client, silent } from '../testing';
import { spaceOf } from './tables';

const server = await startServer({ log: silent });
after(() => server.close());
const { state } = server;
/**
 * Both sign in at once, but the results keep the order of `demoAccounts`, so the first account is
 * `lene` here.
 */
const [lene, mara] = await Promise.all(
  demoAccounts.slice(0, 2).map(({ email, password }) => Client.signIn(server, email, password)),
);
/**
 * The tests read changed values from this same object later on, which works because an update of
 * the table shows in the record found here.
 */
const file = state.files.find(({ name, owner_id }) => name.endsWith('.txt') && owner_id === lene.user.id)!;
const refusal = async (answer: ReturnType<Client['call']>) => (await answer).status.short_message;
const textOf = async (client: Client, id: number) => (await client.download(id)).text();

it('renames and moves a file within its storage only', async () => {
  const file_id = file.id;
  // The first folder must lie in Lene's own storage and the second in another one, or the two
  // moves below would not end differently.
  const [own, foreign] = ['Minutes', 'Plans'].map(
    (name) => state.folders.find((one) => one.name === name)!.id,
  );
  // The refused requests come first, so the final check of name and folder also shows that they
  // did no harm.
  assert.equal(await refusal(lene.call('/file/rename', { file_id, name: '../a.txt' })), 'invalid_value');
  assert.equal(await refusal(lene.call('/file/move', { file_id, parent_id: foreign })), 'no_permission');
  await lene.call('/file/rename', { file_id, name: 'Radio.MD' });
  await lene.call('/file/move', { file_id, parent_id: own });
  // The name keeps its capitals while the extension is stored in lower case: 'Radio.MD' gives
  // 'md'.
  assert.deepEqual([file.name, file.ext, file.folder_id], ['Radio.MD', 'md', own]);
  // Ten thousand mentions of one id must yield one file, so the answer cannot be blown up by
  // repetition.
  const repeated = JSON.stringify(Array(10_000).fill(file_id));
  assert.equal((await lene.call('/file/infos', { file_ids: repeated })).payload.files.length, 1);
});

it('lets the receiver of a file copy it, within their quota, and the copy outlives the original', async () => {
  // Both must be members, as Mara's right to read and copy the file comes from the message in this
  // chat.
  const chat = state.channels.find(
    (one) => !one.encrypted && [lene, mara].every(({ user }) => memberOf(state, placeOfChat(one), user.id)),
  )!;
  // Lists travel as JSON text inside the form, hence the brackets within the strings.
  const message = { encrypted: false, type: 'text', files: `[${file.id}]`, url: '[]' };
  await lene.call('/message/send', { target: 'channel', channel_id: chat.id, ...message });
  const { shares } = (await mara.call('/file/shares', { file_id: file.id })).payload;
  assert.equal(shares.channels[0].id, chat.id);
  // Receiving a file lets her read and copy it, but not change the original.
  assert.equal(await refusal(mara.call('/file/rename', { file_id: file.id, name: 'Mine' })), 'no_permission');

  // A function, because the same request is made twice: once with room to spare and once without.
  const copy = () =>
    mara.call('/file/copy', { file_id: file.id, folder_id: 0, type: 'personal', type_id: mara.user.id });
  const { id } = (await copy()).payload.file;
  // Every company gets the same quota, so it does not matter which of them counts for Mara.
  const setQuota = (quota: number) =>
    state.companies.all().forEach((one) => state.companies.update(one, { quota }));
  // The first copy has already succeeded, so this refusal can only come from the lowered quota.
  // The large value afterwards keeps it from disturbing later requests.
  setQuota(1);
  assert.equal(await refusal(copy()), 'quota_exceeded');
  setQuota(1024000);
  // Read before the deletions, as the original can no longer be downloaded for comparison after
  // them.
  const content = await textOf(lene, file.id);
  // First from her own storage, then from the channel.
  for (let place = 0; place < 2; place++) await lene.call('/file/delete', { file_ids: `[${file.id}]` });
  // The copy has an id of its own and must still deliver the same text when both places of the
  // original are gone.
  assert.equal(await textOf(mara, id), content);

  // A message that has lost its file would end the viewer's paging early.
  const form = {
    source: 'channel',
    channel_id: chat.id,
    only_messages_having_files: true,
    limit: 16,
    order_by_timestamp: 'DESC',
    preview: false,
    fields: '["files"]',
  };
  const { messages } = (await mara.call('/message/content', form)).payload;
  assert.ok(messages.every(({ files }: { files: unknown[] }) => files.length));
});

it('leaves a deleted file to the other chats that it was sent to, and a trace where it is gone', async () => {
  // The order counts: the file goes to the canteen first and is forwarded to the second chat from
  // there.
  const chats = ['canteen', 'it-help'].map((name) => state.channels.find((one) => one.name === name)!);
  const send = async (client: Client, { id }: { id: number }, fileId: number) => {
    const form = {
      target: 'channel',
      channel_id: id,
      encrypted: false,
      type: 'text',
      text: 'Look',
      url: '[]',
    };
    return (await client.call('/message/send', { ...form, files: `[${fileId}]` })).payload.message;
  };
  // Gives the number of files left and the flag of the message. The flag stays true when the file
  // is gone, so [0, true] is the trace of a deleted file.
  const shown = async ({ hash }: { hash: string }) => {
    const { message } = (await mara.call('/message/hash', { hash })).payload;
    return [message.files.length, message.has_file_attached];
  };
  // The id is left out of the sample so that the table assigns a new one. Only the record is
  // needed, as this test downloads nothing.
  const { id: _id, ...sample } = state.files.find(({ name }) => name === 'Fault alarm.wav')!;
  const sent = state.files.add({
    ...sample,
    space: `personal/${lene.user.id}`,
    folder_id: 0,
    owner_id: lene.user.id,
  });
  const first = await send(lene, chats[0], sent.id);
  // Mara does not own the file, so she can forward it only after Lene's message has brought it to
  // her.
  const forwarded = await send(mara, chats[1], sent.id);

  const file_id = sent.id;
  // The first deletion takes the file out of Lene's personal storage only, and both messages still
  // show it.
  await lene.call('/file/delete', { file_id });
  assert.deepEqual(
    [await shown(first), await shown(forwarded)],
    [
      [1, true],
      [1, true],
    ],
  );
  // It now lies in the first chat, from which it can be deleted as well.
  await lene.call('/file/delete', { file_id });
  assert.deepEqual(
    [await shown(first), await shown(forwarded)],
    [
      [0, true],
      [1, true],
    ],
  );
  // What only Mara sent on is hers.
  assert.equal(await refusal(lene.call('/file/delete', { file_id })), 'no_permission');
  await mara.call('/file/delete', { file_id });
  assert.deepEqual(await shown(forwarded), [0, true]);
  // With the last chat that held it gone, the record itself disappears.
  assert.equal(state.files.get(file_id), undefined);
});

it('lets whoever may delete the messages of a channel delete its files', async () => {
  const channel = state.channels.find(({ name }) => name === 'canteen')!;
  const { id: _id, ...sample } = state.files.find(({ name }) => name === 'Fault alarm.wav')!;
  // The file lies in the channel's storage and belongs to Lene, so Mara's right to delete it can
  // come only from her role there.
  const space = spaceOf('channel', channel.id);
  const { id: file_id } = state.files.add({ ...sample, space, folder_id: 0, owner_id: lene.user.id });
  // Each row holds whether Mara is a manager, whether managers may delete messages, the permission
  // shown, and the refusal expected. The row that succeeds stands last because it removes the
  // file.
  const cases: [boolean, boolean, string, string | undefined][] = [
    [false, true, 'r', 'no_permission'],
    [true, false, 'r', 'no_permission'],
    [true, true, 'rd', undefined],
  ];
  for (const [manager, isAllowed, permission, expected] of cases) {
    state.chatMembers.update(memberOf(state, placeOfChat(channel), mara.user.id)!, { manager });
    const company = state.companies.get(channel.company_id)!;
    // The other settings are carried over, as the update replaces the whole object.
    const settings = { ...company.settings, channelmanager_can_delete_messages: isAllowed };
    state.companies.update(company, { settings });
    // The permission shown must agree with what the deletion does next: 'r' is refused, 'rd' goes
    // through.
    assert.equal((await mara.call('/file/info', { file_id })).payload.file.permission, permission);
    const { status } = await mara.call('/file/delete', { file_id });
    // Success becomes undefined, so one comparison serves both outcomes.
    assert.equal(status.value === 'OK' ? undefined : status.short_message, expected);
  }
  assert.equal(state.files.get(file_id), undefined);
});

it('keeps members who may not write out of the storage of a channel', async () => {
  const channel = state.channels.find(({ name }) => name === 'announcements')!;
  // She stays a member but not a manager, so the refusal concerns writing and not access to the
  // channel.
  state.chatMembers.update(memberOf(state, placeOfChat(channel), mara.user.id)!, { manager: false });
  const form = { folder_name: 'Mine', parent_id: 0, type: 'channel', type_id: channel.id };
  assert.equal(await refusal(mara.call('/folder/create', form)), 'no_permission');
});

it('deletes what somebody has stored with their account, but for what they have sent', async () => {
  const { id: channel_id } = state.channels.find(({ name }) => name === 'canteen')!;
  const space = spaceOf('personal', mara.user.id);
  const { id: _id, ...sample } = state.files.find(({ name }) => name === 'Fault alarm.wav')!;
  const { id } = state.files.add({ ...sample, space, folder_id: 0, owner_id: mara.user.id });
  const message = { encrypted: false, type: 'text', files: `[${id}]`, url: '[]' };
  await mara.call('/message/send', { target: 'channel', channel_id, ...message });
  // At least one file besides the sent one and one folder must exist beforehand, or the empty
  // lists below would prove nothing.
  assert.ok(state.filesBySpace.get(space).length > 1 && state.foldersBySpace.get(space).length);
  // Whoever alone manages an organisation has to stay.
  for (const place of state.membershipsByUser.get(mara.user.id))
    state.memberships.update(place, { role_ids: [] });
  assert.equal((await mara.call('/account/delete')).payload.success, true);
  assert.deepEqual([state.filesBySpace.get(space), state.foldersBySpace.get(space)], [[], []]);
  // The sent file keeps its id and moves to the channel's storage instead of being deleted.
  assert.equal(state.files.get(id)?.space, `channel/${channel_id}`);
});
