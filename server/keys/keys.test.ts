/*
 * Runs the key handling of a real server through signed-in clients: storing and vouching for key
 * pairs, the lock on replacing them, passing chat keys on, and handing out one-time keys. A test
 * starts a server with the users ada and ben, acts through calls, then checks the answers or reads
 * `server.state` directly. Where a call would be slow or awkward, it writes to the tables instead,
 * for instance to let a lock run out. Steps within a test build on one another, so their order
 * matters. The servers stay up until the last test has ended.
 */
import assert from 'node:assert/strict';
import { createHash, generateKeyPairSync, sign, verify } from 'node:crypto';
import { after, it } from 'node:test';
import { startServer, type RunningServer } from '../start';
import { putMember } from '../chats/membership';
import { memberId, placeOf, type ChatMemberRecord } from '../chats/tables';
import { createCompany, join } from '../company/create';
import { createUser } from '../people/create';
import { Client, seedTwo, silent } from '../testing';
import { keyPairId } from './tables';

const running: RunningServer[] = [];
after(() => Promise.all(running.map((server) => server.close())));

async function start() {
  const server = await startServer({ seed: seedTwo, log: silent });
  // Noted before anyone signs in, so that the server is still closed at the end if a sign-in
  // fails.
  running.push(server);
  const [ada, ben] = [await Client.signIn(server, 'ada'), await Client.signIn(server, 'ben')];
  return { server, ada, ben };
}

const newPair = () => generateKeyPairSync('rsa', { modulusLength: 2048 });

/** Stores a new set of keys and returns the signing key. */
async function storeKeys(client: Client) {
  // The signing pair is real because tests sign with it later. The private halves do not go to the
  // server: it gets the text in `PRIVATE` for both pairs.
  const [encryption, signing] = [newPair(), newPair()];
  const pem = encryption.publicKey.export({ type: 'spki', format: 'pem' }) as string;
  const jwk = JSON.stringify(signing.publicKey.export({ format: 'jwk' }));
  const store = (public_key: string, type: string, format: string, more = {}) =>
    client.call('/security/store_key_pair', { private_key: PRIVATE, public_key, type, format, ...more });
  // The two kinds differ in what they send: the encryption key goes as PEM with a signature, the
  // signing key as JWK without one.
  assert.equal((await store(pem, 'encryption', 'pem', { signature: 'ab' })).status.value, 'OK');
  assert.equal((await store(jwk, 'signing', 'jwk')).status.value, 'OK');
  return { signingKey: signing.privateKey, jwk };
}
/** Odd spacing: what is stored must come back as it was. */
const PRIVATE = '{ "private":"-----BEGIN" }';

it('keeps key pairs as they came and vouches for signing keys', async () => {
  const { server, ada, ben } = await start();
  const { jwk } = await storeKeys(ada);
  const { keys } = (await ada.call('/security/get_private_key', { type: 'encryption', format: 'pem' }))
    .payload;
  assert.equal(keys.private_key, PRIVATE);
  // Ben has stored nothing yet, so he gets null: the call answers for the caller's own keys and
  // does not fall back to ada's.
  assert.equal(
    (await ben.call('/security/get_private_key', { type: 'encryption', format: 'pem' })).payload.keys,
    null,
  );

  const user_ids = JSON.stringify([ada.user.id]);
  const { public_keys } = (await ben.call('/security/get_public_keys', { user_ids, type: 'signing' }))
    .payload;
  assert.equal(public_keys.length, 1);
  assert.equal(public_keys[0].public_key, jwk);
  // The fingerprint hashes the bare JWK fields without separators, in this order: for an RSA key
  // with the usual exponent that is 'RSA', then 'AQAB', then the modulus. Another order or the
  // whole JSON text would give another hash.
  const { kty, e, n } = JSON.parse(jwk);
  const fingerprint = createHash('sha256')
    .update(kty + e + n)
    .digest('base64');
  const signature = Buffer.from(public_keys[0].public_key_ca_signature, 'hex');
  // The server signs the fingerprint together with the user's id, joined by a dollar sign. The
  // signature therefore vouches for whose key it is, and would not fit the same key under another
  // user.
  assert.ok(
    verify('sha256', Buffer.from(`${fingerprint}$${ada.user.id}`), server.keys.publicKeyPem, signature),
  );
});

it('lets one device at a time replace the keys, and none forever', async () => {
  const { server, ada } = await start();
  const second = await Client.signIn(server, 'ada');
  const lock = async (client: Client) =>
    (await client.call('/security/lock_key_generation')).payload.lock_created;
  assert.equal(await lock(ada), true);
  // Asking again from the device that holds the lock succeeds; only another device is turned away.
  assert.equal(await lock(ada), true);
  assert.equal(await lock(second), false);
  assert.equal((await second.call('/security/reset_encryption')).status.short_message, 'lock_active');
  // A function, because the lock is looked up anew each time: it may have been replaced by a new
  // record since. Setting `until` to 0 lets it run out without waiting.
  const held = () => server.state.keyLocks.get(ada.user.id)!;
  server.state.keyLocks.update(held(), { until: 0 });
  await ada.call('/security/reset_encryption');
  // The lock had run out, but ada's reset came before the second device asked. That reset makes
  // the lock count again, so the second device must still wait.
  assert.equal(await lock(second), false, 'the holder has gone on');
  server.state.keyLocks.update(held(), { until: 0 });
  assert.equal(await lock(second), true);
  // Logging out gives the lock back at once: this time `until` is left alone, and ada's device
  // gets the lock all the same.
  await second.call('/auth/logout');
  assert.equal(await lock(ada), true);
});

it('passes a chat key on to who lacks it, only with a signature that fits', async () => {
  const { server, ada, ben } = await start();
  const { signingKey } = await storeKeys(ada);
  await storeKeys(ben);
  const place = placeOf('conversation', 5);
  const { state } = server;
  const times = { created: 1, last_action: 1, last_activity: 1 };
  // Written straight into the table with a fixed id, so that `placeOf` above and the calls below
  // can name conversation 5. Its `unique_identifier` is part of the texts signed later.
  state.conversations.put({
    id: 5,
    kind: 'conversation',
    unique_identifier: 'uid',
    encrypted: true,
    ...times,
  });
  for (const { user } of [ada, ben]) {
    state.chatMembers.put({
      id: memberId(place, user.id),
      chat: place,
      user_id: user.id,
      joined: 1,
      confirmation: 1,
      key: user === ada.user ? 'for ada' : null,
      key_requested: null,
    } as ChatMemberRecord);
  }

  // Ada is told that ben lacks the key and gets her own copy along with it, which is what she
  // needs to make one for him. Ben gets an empty list, as he has no key to pass on.
  const { content } = (await ada.call('/security/get_missing_keys')).payload;
  const [missing] = content.conversations;
  assert.deepEqual([missing.id, missing.key, missing.foreign_user_id], [5, 'for ada', ben.user.id]);
  assert.deepEqual((await ben.call('/security/get_missing_keys')).payload.content.conversations, []);

  const requests = async () =>
    (await ada.call('/notifications/get', { limit: 9, offset: 0 })).payload.notifications.filter(
      ({ type }: { type: string }) => type === 'key_request',
    ).length;
  await ben.call('/security/reset_content_key', { conversation_id: 5 });
  assert.equal(await requests(), 1);

  // Both sides must build the same text, so the ids go in ascending order of number. Without the
  // comparison, `sort` would compare them as strings and put 12 before 3.
  const members = [ada.user.id, ben.user.id].sort((a, b) => a - b);
  // Signs the given text but sends the same fields each time, so that only the signature decides
  // between the calls. With the ids 3 and 12, the text that fits is 'for ben$uid$99$3$12': key,
  // conversation, expiry, members.
  const hand = (signed: string) => {
    const signature = sign('sha256', Buffer.from(signed), signingKey).toString('hex');
    const fields = {
      user_id: ben.user.id,
      type: 'conversation',
      type_id: 5,
      key: 'for ben',
      signature,
      expiry: 99,
    };
    return ada.call('/security/set_missing_key', fields);
  };
  // A correct signature by the right key is still refused when its text leaves out the members.
  assert.equal((await hand('for ben$uid$99')).status.short_message, 'invalid_access_key_signature');
  assert.equal((await hand(['for ben$uid$99', ...members].join('$'))).status.value, 'OK');
  const copy = state.chatMembers.get(memberId(place, ben.user.id))!;
  assert.deepEqual([copy.key, copy.key_sender, copy.signature_expiry], ['for ben', ada.user.id, 99]);
  assert.equal(await requests(), 0, 'whoever handed it over');
  // The very same call fails now that ben has a copy: a key is only handed to a member who lacks
  // one.
  assert.equal((await hand(['for ben$uid$99', ...members].join('$'))).status.value, 'FAILED');

  // New keys open no old copy, so the member lacks the chat key again. Another device may still be signing its own.
  const laptop = await Client.signIn(server, 'ben');
  await ben.call('/security/lock_key_generation');
  await ben.call('/security/reset_encryption');
  const own = (copy: string) => JSON.stringify({ channels: {}, conversations: { 5: copy } });
  // The answer is not checked here. What counts is that ben's copy is still null further down,
  // although the laptop sent one after the reset.
  await laptop.call('/security/set_personal_access_keys', { keys: own('for ben'), signatures: own('ab') });
  // And ada's may be for the old ones.
  assert.equal((await hand(['for ben$uid$99', ...members].join('$'))).status.value, 'FAILED');
  assert.equal(state.chatMembers.get(memberId(place, ben.user.id))!.key, null);
  const { signingKey: newSigningKey } = await storeKeys(ben);

  // Only when nobody has the key any more may a member begin anew.
  const isOffered = async () =>
    (await ben.call('/message/encryptionUpgradeAvailable', { conversation_id: 5 })).payload.shouldUpgrade;
  // Unlike a copy that is handed over, this text has no expiry: with the ids 3 and 12 it is
  // 'new$uid$3$12'. One signature serves both members because both get the same key text.
  const signature = sign('sha256', Buffer.from(['new$uid', ...members].join('$')), newSigningKey);
  const copies = members.map((id) => ({ id, key: 'new', signature: signature.toString('hex') }));
  const beginAnew = async () => {
    const fields = { conversation_id: 5, users: JSON.stringify(copies) };
    return (await ben.call('/message/upgradeConversationEncryption', fields)).status.value;
  };
  // Asked again because of a doubtful signature, ada's copy still opens, and ben hopes for it.
  for (const one of [ada, ben]) await one.call('/security/reset_content_key', { conversation_id: 5 });
  assert.equal(state.notificationsByUser.get(ada.user.id).at(-1)?.subject_id, ben.user.id);
  // Ada still has her copy, so the server neither offers a new key nor accepts one from a client
  // that sends it unasked.
  assert.deepEqual([await isOffered(), await beginAnew()], [false, 'FAILED']);
  await ada.call('/security/reset_encryption');
  await storeKeys(ada);
  assert.equal(await isOffered(), false, 'ben has not stored all of his keys');
  await ben.call('/security/store_master_encryption_key', { ciphertext: 'master', signature: 'ab' });
  // The offer is asked for first, as the list is evaluated from left to right. Once the new key is
  // accepted the offer is gone, which the last line of this test checks.
  assert.deepEqual([await isOffered(), await beginAnew()], [true, 'OK']);
  assert.equal(state.messages.all().at(-1)!.kind, 'new_secret_generated');
  assert.deepEqual([await isOffered(), await beginAnew()], [false, 'FAILED']);
});

it('offers a conversation a key while all who can still read it are colleagues with keys', async () => {
  const { server, ada, ben } = await start();
  const { state } = server;
  const [company] = state.companies.all();
  const cleo = createUser(state, {
    first_name: 'Cleo',
    last_name: 'Wu',
    email: 'cleo@example.org',
    password: '',
  });
  const { id: membership } = join(state, company.id, cleo.id, []);
  // Three conversations, in the order in which the answers are compared below: ada with ben, ada
  // with cleo, and ada with both.
  const chats = [[ben.user.id], [cleo.id], [ben.user.id, cleo.id]].map((others) => {
    const times = { created: 1, last_action: 1, last_activity: 1 };
    const chat = { kind: 'conversation', unique_identifier: 'uid', encrypted: false, ...times } as const;
    const conversation = state.conversations.add(chat);
    for (const id of [ada.user.id, ...others]) putMember(state, conversation, id);
    return conversation.id;
  });
  const offers = async () => {
    const path = '/message/encryptionUpgradeAvailable';
    // The calls run side by side, but `Promise.all` keeps their answers in the order of `chats`.
    const answers = await Promise.all(chats.map((conversation_id) => ada.call(path, { conversation_id })));
    return answers.map(({ payload }) => payload.shouldUpgrade);
  };

  await Promise.all([ada, ben].map(storeKeys));
  assert.deepEqual(await offers(), [true, false, false]);
  const pair = state.keyPairs.get(keyPairId(ben.user.id, 'encryption', 'pem'))!;
  // Cleo does not sign in here, so she gets a copy of ben's record under her own id. That is
  // enough for the offer, which therefore does not depend on what the key contains.
  state.keyPairs.put({ ...pair, id: keyPairId(cleo.id, 'encryption', 'pem'), user_id: cleo.id });
  assert.deepEqual(await offers(), [true, true, true]);
  state.memberships.delete(membership);
  assert.deepEqual(await offers(), [true, false, true], 'cleo has left and reads nothing any more');
  // In a company again, cleo counts as a reader once more, but she is no colleague of ada and ben.
  // Both conversations with her lose the offer, and the one between ada and ben keeps it.
  join(state, createCompany(state, { name: 'Elsewhere', manager_id: cleo.id }).id, cleo.id, []);
  assert.deepEqual(await offers(), [true, false, false], 'cleo reads along, but could not be given the key');
});

it('leaves no copy of a chat key in an invitation that it would not open, or that the channel has replaced', async () => {
  const { server, ada, ben } = await start();
  const activities = { inviteable: 'all', show_activities: true, show_membership_activities: true };
  const form = { unique_identifier: 'uid', channel_name: 'Engines', company: 1, type: 'closed' };
  const { channel } = (
    await ada.call('/channels/create', { ...form, ...activities, writable: 'all', encryption_key: 'old' })
  ).payload;
  // Serves both paths because they take the same fields: a list of users, here with one entry, and
  // the key meant for them.
  const give = async (path: string, id: number, key: string) => {
    const fields = { channel_id: channel.id, users: JSON.stringify([{ id, key }]) };
    assert.equal((await ada.call(path, fields)).status.value, 'OK');
  };
  // Two ways in which the copy in an open invitation becomes useless: ben replaces the keys that
  // it was made for, or the channel gets a new key.
  const losses = [
    () => ben.call('/security/reset_encryption'),
    async () => {
      await ada.call('/security/reset_encryption');
      await give('/channels/upgradeChannelEncryption', ada.user.id, 'new');
    },
  ];
  for (const lose of losses) {
    await give('/channels/createInvite', ben.user.id, 'old for ben');
    await lose();
    // `first` gives the oldest invitation, so the second round finds its own only because the one
    // from the first round is gone by then.
    const { id } = server.state.invitesByRecipient.first(ben.user.id)!;
    await ben.call('/channels/acceptInvite', { invite_id: id });
    const member = server.state.chatMembers.get(memberId(placeOf('channel', channel.id), ben.user.id))!;
    assert.equal(member.key, null);
    // Ben has to leave again, so that the next round can invite him afresh.
    await ada.call('/channels/removeUser', { channel_id: channel.id, user_id: ben.user.id });
  }
});

it('gives each one-time key of a device out once, then the fallback key', async () => {
  const { ada, ben } = await start();
  const upload = (type: string, keys: object) =>
    ada.call('/security/upload_keys', {
      mx_device_id: 'ADA',
      type,
      keys: JSON.stringify(keys),
      fingerprint_key_signature: 'ab',
    });
  // One-time keys need a device to belong to, so this upload is refused until the device itself
  // has been uploaded.
  assert.equal((await upload('onetime', { a: 1 })).status.short_message, 'device_not_found');
  await upload('device', { device_id: 'ADA' });
  await upload('onetime', { a: 1 });
  await upload('fallback', { z: 26 });
  const query = JSON.stringify([{ user_id: ada.user.id, mx_device_ids: ['ADA'] }]);
  const claimed = [];
  // One claim after the other, as the order is what is tested. The first takes the only one-time
  // key, and the next two both get the fallback key, which is not used up.
  for (let i = 0; i < 3; i++) {
    const { onetime_keys } = (await ben.call('/security/claim_onetime_keys', { query })).payload;
    claimed.push(onetime_keys[0].onetime_keys[0].signed_olm_key_object);
  }
  assert.deepEqual(claimed, [{ a: 1 }, { z: 26 }, { z: 26 }]);
});
