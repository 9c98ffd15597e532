/*
 * Runs one broadcast list through its life on a real server with the demo data. The single test
 * builds on its own earlier steps: it creates a list, lets some members drop out, tries sends that
 * must be refused, then sends and inspects the delivered copies. The later steps count on the
 * number and order of the messages sent before, so a new send in between can break them.
 */
import assert from 'node:assert/strict';
import { it } from 'node:test';
import { memberIdsOf } from '../chats/tables';
import { demoAccounts } from '../demo/demo';
import { createUser } from '../people/create';
import { startServer } from '../start';
import { Client, silent } from '../testing';

it('a broadcast reaches each current recipient once, in their conversation with the sender', async (t) => {
  const server = await startServer({ log: silent });
  t.after(() => server.close());
  const { state } = server;
  const lene = await Client.signIn(server, demoAccounts[0].email, demoAccounts[0].password);
  const idOf = (name: string) => state.users.find(({ first_name }) => first_name === name)!.id;
  // Lene has a conversation with Mara, one with Ilse and Jonas together, and none with Ilse alone.
  const [mara, ilse, zola] = ['Mara', 'Ilse', 'Zola'].map(idOf);
  const [invited, deactivated] = ['Karim', 'Petra'].map((name) => state.users.get(idOf(name))!);
  // Karim stays on the list while he is not active, which lets the last part check that he
  // receives what is sent after his return.
  state.users.update(invited, { active: null });
  // Mara is named twice, yet the copies checked below hold her once.
  const members = JSON.stringify([mara, ilse, mara, zola, invited.id, deactivated.id]);
  const { id: list_id } = (await lene.call('/broadcast/create', { name: 'Three', members })).payload.list;
  // Petra and Zola drop out after the list has been created, so it falls to the delivery to leave
  // them out.
  state.users.update(deactivated, { deactivated: 1 });
  for (const { id } of state.membershipsByUser.get(zola)) state.memberships.delete(id);

  const stranger = createUser(state, {
    first_name: 'A',
    last_name: 'Stranger',
    email: 'a@example.org',
    password: '',
  }).id;
  const foreignFile = state.files.find(
    (file) => file.space.startsWith('personal') && file.owner_id === lene.user.id,
  )!;
  // The file changes hands and space, so Lene now names a file that is no longer hers.
  state.files.update(foreignFile, { owner_id: stranger, space: `personal/${stranger}` });
  const encryptedFile = state.files.find(
    ({ encrypted, owner_id }) => encrypted && owner_id === lene.user.id,
  )!;
  // Each row has one thing wrong with it. The 31 file ids expect the refusal for their number, not
  // one for the files themselves, and the last row has a valid text so that the size of its
  // metainfo decides.
  for (const [path, form, refusal] of [
    ['add', { members: `[${stranger}]` }, 'access_to_user_not_allowed'],
    ['add', { members: `[${lene.user.id}]` }, 'access_to_user_not_allowed'],
    ['send', { text: '', files: '[]' }, 'missing_values'],
    ['send', { files: `[${foreignFile.id}]` }, 'no_permission'],
    ['send', { files: `[${encryptedFile.id}]` }, 'invalid_value'],
    ['send', { files: JSON.stringify(Array.from({ length: 31 }, (_, id) => id)) }, 'limit_reached'],
    [
      'send',
      { text: 'a', files: '[]', metainfo: JSON.stringify({ a: 'a'.repeat(10_000) }) },
      'data_too_large',
    ],
  ] as const)
    assert.equal((await lene.call(`/broadcast/${path}`, { list_id, ...form })).status.short_message, refusal);

  for (const text of ['One', 'Two', 'Three'])
    await lene.call('/broadcast/send', { list_id, text, files: '[]' });
  // Copies come in the order of the list, Mara before Ilse. The [ilse] without Jonas shows that
  // the conversation of three was not used for her.
  const copies = state.messages.all().filter(({ text }) => text === 'Two');
  assert.deepEqual(
    copies.map(({ chat }) => memberIdsOf(state, chat).filter((id) => id !== lene.user.id)),
    [[mara], [ilse]],
  );
  // Three texts to two recipients make six copies. They lie in two chats, so the conversation made
  // for Ilse by 'One' served 'Two' and 'Three' as well.
  assert.equal(
    new Set(
      state.messages
        .all()
        .slice(-6)
        .map(({ chat }) => chat),
    ).size,
    2,
  );
  // Offset 1 skips 'Three', the newest; limit 2 takes 'Two' and 'One', which are answered oldest
  // first.
  const { messages } = (await lene.call('/broadcast/content', { list_id, limit: 2, offset: 1 })).payload;
  assert.deepEqual(
    messages.map(({ text }: { text: string }) => text),
    ['One', 'Two'],
  );
  state.users.update(invited, { active: 1 });
  await lene.call('/broadcast/send', { list_id, text: 'Four', files: '[]' });
  const fourth = state.messages.filter(({ text }) => text === 'Four');
  assert.ok(fourth.some(({ chat }) => memberIdsOf(state, chat).includes(invited.id)));

  const colleague = await Client.signIn(server, demoAccounts[1].email, demoAccounts[1].password);
  // With Lene's roles the colleague may send broadcasts, so what follows tests the ownership of
  // lists and not the permission.
  const { role_ids } = state.membershipsByUser.first(lene.user.id)!;
  state.memberships.update(state.membershipsByUser.first(colleague.user.id)!, { role_ids });
  assert.deepEqual((await colleague.call('/broadcast/list', {})).payload.lists, []);
  assert.equal(
    (await colleague.call('/broadcast/content', { list_id })).status.short_message,
    'no_permission',
  );
});
