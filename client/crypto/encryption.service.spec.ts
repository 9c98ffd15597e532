/*
 * Plays chat encryption and the life of a user's keys through EncryptionService, with several
 * devices talking to one simulated server. That server is shared through `server` and built anew
 * for each test; it can refuse the lock, fail a chosen call, or do the work and lose the answer. A
 * device started without a storage is a new one, while passing an earlier device's storage stands
 * for a reload. Tests compare fingerprints on both sides and look at `server.writes` to prove that
 * nothing was stored.
 */
import { DataEncoding } from '@base/crypto/enums';
import { SubtleCryptoWrapper as csw } from '@base/crypto/subtle-crypto-wrapper';
import { userKeyFingerprint } from '@base/crypto/user-keys';
import { Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { MessageTypeEnum } from '@core/models/chats/message';
import { User } from '@core/models/people/user';
import { TolvarinService } from '@core/session/tolvarin.service';
import { BehaviorSubject } from 'rxjs';
import { type KeyGenerationProgress, KeyGenerationStep } from './encryption-records';
import { EncryptionService } from './encryption.service';
import { DeviceStorage, startDevice } from './testing/device';
import { KeyServer } from './testing/key-server';

const PASSWORD = 'key password';
const progress = () => new BehaviorSubject<KeyGenerationProgress[]>([]);
/**
 * Fingerprints are compared because two CryptoKey objects for the same key are not equal as
 * objects.
 */
const publicKeyOn = async (encryption: EncryptionService) =>
  userKeyFingerprint((await encryption.getPublicEncKey())!);

let server: KeyServer;

beforeEach(async () => {
  // Many cases provoke failures on purpose, and the code under test logs them.
  for (const method of ['error', 'warn', 'info'] as const)
    vi.spyOn(console, method).mockImplementation(() => {});
  server = await new KeyServer().start();
});
// Also puts the clock back if a test fails before it restores Date.now itself.
afterEach(() => vi.restoreAllMocks());

/** The public key that colleagues use for this user. */
async function publicKeyOnServer(userId: number): Promise<string | null> {
  const pem = server.record(userId, 'encryption', 'pem')?.['public_key'];
  return pem ? userKeyFingerprint(await csw.RSA_OAEP_publicKeyFromPem(pem)) : null;
}

/**
 * Generation alone is not the end: the device counts as ready once `init` has yielded true, and
 * the tests build on that state.
 */
async function startWithKeys(userId: number) {
  const device = startDevice(server, userId);
  const steps = progress();
  expect(await device.encryption.generateKeys(PASSWORD, steps)).toBe(true);
  expect(steps.value.every(({ done }) => done)).toBe(true);
  expect(await device.encryption.init()).toBe(true);
  return device;
}

/**
 * Reads the server's records at the time of the call, so it shows the keys that are current then.
 * The user must have uploaded both key pairs before, or the lookup throws.
 */
const memberRecord = (userId: number) =>
  new User().deserialize({
    id: userId,
    public_key: server.record(userId, 'encryption', 'pem')!['public_key'],
    public_key_signature: server.record(userId, 'encryption', 'pem')!['public_key_signature'],
    public_signing_key: server.record(userId, 'signing', 'jwk')!['public_key'],
    public_key_ca_signature: server.record(userId, 'signing', 'jwk')!['public_key_ca_signature'],
  });

describe('a chat of two members', () => {
  it('opens for both, and tells whatever was changed on the way', async () => {
    const [anna, ben] = await Promise.all([startWithKeys(5), startWithKeys(12)]);
    const accessKey = csw.getRandomBytes(32);
    const receiver = memberRecord(12);
    // The member list is unordered and names 12 twice, yet the copy must verify against the plain
    // pair of 5 and 12. A signature may therefore depend neither on order nor on duplicates.
    const copy = await anna.encryption.encryptAndSignKey({
      receiver,
      accessKey,
      uniqueIdentifier: 'unique',
      memberIds: [12, 5, 12],
      expiry: 60,
    });
    expect(copy.verified).toBe(true);

    // The chat as Ben receives it. Only Anna is among the members, so the check has to add Ben
    // himself to arrive at the signed pair.
    const chat = Object.assign(new Chat(), {
      type: ChatTypeEnum.Conversation,
      encrypted: true,
      uniqueIdentifier: 'unique',
      key: copy.encrypted,
      keySignature: copy.signature,
      keyExpiryTimestamp: copy.expiryTimestamp,
      keySenderId: 5,
      members: [memberRecord(5)],
    });
    // Changes the first character whatever it is: "a1" becomes "b1" and "9c" becomes "ac". Both
    // letters are valid in hex and in base64, so the text stays decodable and only its content is
    // wrong.
    const flip = (text: string) => (text.startsWith('a') ? 'b' : 'a') + text.slice(1);
    // Copies the chat for each case, so changes do not leak into the next one.
    const check = (changes: Partial<Chat>) =>
      ben.encryption.checkAccessKeySignatureForChat(Object.assign(new Chat(), chat, changes));
    // Each case has a name, the changes to the chat and the expected failure reason, null for a
    // valid signature. Order matters in the check: an expiry of 1 is long past, yet the reason is
    // the broken signature, not the expiry. The identifier that spells out the members has 5
    // before 12, which is numeric order; sorted as text, 12 would come first.
    const cases: [string, Partial<Chat>, string | null][] = [
      ['as sent', {}, null],
      ['sender known to the server only', { members: [new User().deserialize({ id: 5 })] }, null],
      ['flipped signature', { keySignature: flip(chat.keySignature) }, 'signature-invalid'],
      ['flipped key', { key: flip(chat.key) }, 'invalid-chat-secret'],
      [
        'somebody joined',
        { members: [...chat.members, memberRecord(12), { id: 7 } as User] },
        'signature-invalid',
      ],
      ['signed for a channel', { type: ChatTypeEnum.Channel }, 'signature-invalid'],
      [
        'signed for a channel whose identifier spells the members',
        {
          type: ChatTypeEnum.Channel,
          keyExpiryTimestamp: null,
          uniqueIdentifier: `unique$${copy.expiryTimestamp}$5$12`,
        },
        'signature-invalid',
      ],
      ['another expiry', { keyExpiryTimestamp: 1 }, 'signature-invalid'],
      ['no signature', { keySignature: '' }, 'no-signature'],
      ['sender without the voucher of the server', { members: [forged(5)] }, 'user-key-signature-invalid'],
    ];
    for (const [name, changes, reason] of cases) {
      const result = await check(changes);
      // The name is part of the comparison so that a failure tells which case it was.
      expect([name, result.failureReason]).toEqual([name, reason]);
      expect(result.accessKeySignature === 'valid').toBe(reason === null);
    }

    // Ben's own key is on his list, but that he signed the copy anew says nothing about Anna.
    const compared = async (userId: number) => {
      const key = JSON.parse(memberRecord(userId).publicSigningKey!) as JsonWebKey;
      return { userId, keyFingerprint: await userKeyFingerprint(key), signatureMatch: true };
    };
    // Ben wraps the same chat key for himself, this time without an expiry, and so becomes the
    // sender of his own copy.
    const again = await ben.encryption.encryptAndSignKey({
      receiver: memberRecord(12),
      accessKey,
      uniqueIdentifier: 'unique',
      memberIds: [12, 5],
      expiry: null,
    });
    const signedAnew: Partial<Chat> = {
      key: again.encrypted!,
      keySignature: again.signature!,
      keyExpiryTimestamp: null,
      keySenderId: 12,
    };
    ben.verified.set([await compared(12)] as never);
    // The signature holds, but a sender who is the user himself does not count as a verified
    // sender, even with his own key on the list.
    expect(await check(signedAnew)).toMatchObject({ accessKeySignature: 'valid', keySenderVerified: false });
    expect((await check({})).keySenderVerified).toBe(false);
    // With Anna's signing key on the list as well, her original copy counts as coming from a
    // verified sender.
    ben.verified.set([await compared(12), await compared(5)] as never);
    expect((await check({})).keySenderVerified).toBe(true);

    // The copy was signed for 60 seconds, so a clock 61 seconds ahead lies past its expiry. The
    // argument still gets the real time, since the spy calls through until it is given a value.
    const later = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 61_000);
    expect((await check({})).failureReason).toBe('expired');
    later.mockRestore();

    const iv = csw.getRandomBytes(16, DataEncoding.HEX);
    const location = { latitude: '52.5', longitude: '13.4', encrypted: true, iv };
    const sent = (await anna.encryption.encryptMessage(
      { text: 'Hallo 👋', iv, type: MessageTypeEnum.Text, location },
      accessKey,
      true,
    ))!;
    const received = {
      iv,
      type: MessageTypeEnum.Text,
      text: sent.text!,
      location: { ...location, ...sent } as never,
    };
    // Only the latitude is damaged; text and longitude stay as they were sent.
    const damaged = { ...location, latitude: flip(sent.latitude!), longitude: sent.longitude! };
    // The results must keep the positions of the messages, with null for an unreadable one, so
    // that one bad message does not cost the others.
    const [clear, halfClear, unreadable] = await ben.encryption.decryptMessages(
      [received, { ...received, location: damaged }, { ...received, text: flip(sent.text!).slice(2) }],
      await ben.encryption.decryptSecret(copy.encrypted!),
    );
    expect(clear).toEqual({ text: 'Hallo 👋', latitude: '52.5', longitude: '13.4' });
    // What decryption makes of the damaged value is left open, but the ciphertext must not come
    // back in place of a coordinate.
    expect([halfClear?.latitude, halfClear?.longitude]).not.toContain(damaged.latitude);
    expect(unreadable).toBeNull();
  });

  // A signature of 256 zero bytes, 512 hex digits, which the server never made. The rest of the
  // record stays genuine, so the check can fail on this voucher alone.
  function forged(userId: number): User {
    return Object.assign(memberRecord(userId), { publicSigningKeyCASignature: '00'.repeat(256) });
  }
});

describe('keys of a user', () => {
  it('open on a second device with the password, which stores nothing anew', async () => {
    const first = await startWithKeys(5);
    const master = await csw.exportKeyAsStrJWK(
      first.storage.CACHE.get('im_mek') && (await importMaster(first.storage)),
    );
    // Forgets the uploads of the first device, so that the final check sees the writes of the
    // second one only.
    server.writes.length = 0;

    const { encryption, security, storage } = startDevice(server, 5);
    // A new device has no keys of its own yet, so `init` yields false until the keys below have
    // been put in.
    expect(await encryption.init()).toBe(false);
    const pem = (JSON.parse(server.record(5, 'encryption', 'pem')!['private_key']) as { private: string })
      .private;
    const privateKey = await csw.RSA_OAEP_privateKeyFromEncryptedPem(pem, PASSWORD);
    await encryption.setPrivateEncKey(privateKey);
    // The public key is derived from the private one, so the two are sure to belong together.
    await encryption.setPublicEncKey(await csw.RSA_OAEP_publicKeyFromPrivateKey(privateKey));
    const signing = await new Promise<any>((resolve) =>
      security.getPrivateKey('signing', 'jwk').subscribe(resolve),
    );
    expect(await encryption.importPrivateSigningKey(signing.privateKey)).toBe(true);
    expect(await encryption.init()).toBe(true);
    // The second device must arrive at the first one's master key instead of making another.
    expect(await csw.exportKeyAsStrJWK(await importMaster(storage))).toBe(master);
    expect(server.writes).toEqual([]);
  });

  // Imports the key as extractable, since the test exports it again to compare the contents. The
  // constant may stand below the test that uses it, because test bodies run only after the whole
  // describe block has been read.
  const importMaster = (storage: DeviceStorage) =>
    csw.importAES_KeyFromJWK(storage.CACHE.get('im_mek'), 256, true, 'AES-CBC' as never);

  it('stay as they are when the lock is refused or the master key cannot be looked up', async () => {
    const { encryption, storage } = await startWithKeys(5);
    const known = await publicKeyOn(encryption);
    server.writes.length = 0;
    server.locked = true;
    expect(await encryption.generateKeys(PASSWORD, progress())).toMatchObject({ message: 'lock' });

    server.locked = false;
    // Another device, whose user had no keys when it looked, or others.
    const second = startDevice(server, 5).encryption;
    // The server holds keys, so neither "there were none" nor a value that does not match them may
    // lead to a replacement.
    for (const replaced of [null, 'others'])
      expect([replaced, await second.generateKeys(PASSWORD, progress(), replaced)]).toMatchObject([
        replaced,
        { message: 'exists' },
      ]);
    // They may also come while this device makes its own.
    const stored = server.record(5, 'encryption', 'pem')!;
    // With the record gone, the first look finds no keys and generation begins. The subscriber
    // puts the record back once a step is done, so a later look must notice it before anything is
    // uploaded.
    server.keys.delete('5 encryption pem');
    const steps = progress();
    steps.subscribe((made) => {
      if (made.some(({ done }) => done)) server.keys.set('5 encryption pem', stored);
    });
    expect(await second.generateKeys(PASSWORD, steps, null)).toMatchObject({ message: 'exists' });
    // The device lacks its master key and the one lookup of it fails. `init` must still succeed
    // and must not take the failure for "there is none", which would store a new key.
    await storage.setLSVAr('im_mek', null);
    server.failing.set('get_master_encryption_key', 1);
    expect(await startDevice(server, 5, storage).encryption.init()).toBe(true);
    expect(server.writes).toEqual([]);
    expect(await publicKeyOn(encryption)).toBe(known);
  });

  it('count as replaced once another device has begun to make new ones, but not without an answer', async () => {
    const { encryption } = await startWithKeys(5);
    expect(await encryption.isReplaced()).toBe(false);
    // Every call starts another device with an empty storage, as if the user began anew elsewhere.
    const make = () => startDevice(server, 5).encryption.generateKeys('new password', progress());
    // The other device breaks off at its first upload, but what it did before is enough to make
    // the first device's keys outdated.
    server.failing.set('store_key_pair', 1);
    await make();
    expect(await encryption.isReplaced()).toBe(true);
    await make();
    // The failure strikes once: the first question gets no answer and counts as not replaced, the
    // second one gets through.
    server.failing.set('get_private_key', 1);
    expect(await encryption.isReplaced()).toBe(false);
    expect(await encryption.isReplaced()).toBe(true);
  });

  // Each row names the path, which call to it fails, whether that happens before or after the
  // server did its work, and the message that generation yields. "After" means that the change is
  // made on the server but the device does not learn of it.
  const FAILURES: [string, number, 'before' | 'after', string][] = [
    ['reset_encryption', 1, 'before', 'generation'],
    ['reset_encryption', 1, 'after', 'generation'],
    ['store_key_pair', 1, 'before', 'store'],
    ['store_key_pair', 2, 'after', 'store'],
    ['store_key_pair', 3, 'before', 'store'],
    ['store_master_encryption_key', 1, 'before', 'store'],
  ];

  it.each(FAILURES)(
    'are the same on both sides when "%s" %i fails %s its work',
    async (path, turn, when, message) => {
      const { encryption, storage } = await startWithKeys(5);
      const old = await publicKeyOn(encryption);
      server.failing.set(path, turn);
      server.losesAnswers = when === 'after';
      const result = await encryption.generateKeys('new password', progress());
      expect(result).toMatchObject({ message });
      // A failed generation leaves the running service on its old key, whatever the server has
      // stored by then.
      expect(await publicKeyOn(encryption)).toBe(old);

      // a reload while the server cannot be asked changes nothing, the next one finishes
      server.failing.clear();
      server.failing.set('get_private_key', 1);
      await startDevice(server, 5, storage).encryption.init();
      const reloaded = startDevice(server, 5, storage).encryption;
      expect(await reloaded.init()).toBe(true);
      const now = await publicKeyOn(reloaded);
      expect(now).toBe(await publicKeyOnServer(5));
      // The old key survives only where the reset never reached the server. In the other five rows
      // the old keys are already given up there, so the reload has to finish with the new ones.
      expect(now === old).toBe(path === 'reset_encryption' && when === 'before');

      expect(await reloaded.generateKeys('third password', progress())).toBe(true);
      expect(await publicKeyOn(reloaded)).toBe(await publicKeyOnServer(5));
      const { private: pem } = JSON.parse(server.record(5, 'encryption', 'pem')!['private_key']) as {
        private: string;
      };
      // The private key on the server must open with the latest password, which shows that no
      // earlier attempt left its copy behind.
      await expect(csw.RSA_OAEP_privateKeyFromEncryptedPem(pem, 'third password')).resolves.toBeTruthy();
    },
    60_000,
  );

  it('gain a signing key later, also when its upload needs a second start', async () => {
    const { encryption, storage } = await startWithKeys(5);
    const known = await publicKeyOn(encryption);
    // Takes the user back to a state with an encryption key but neither a signing key nor a master
    // key, on the device and on the server.
    for (const key of ['im_privateSigningKey', 'im_publicSigningKey', 'im_signingKeyFingerprint', 'im_mek'])
      await storage.setLSVAr(key, null);
    server.keys.delete('5 signing jwk');
    server.masterKeys.clear();
    // The storage is copied before the migration starts, so this device still knows nothing of a
    // signing key when its turn comes.
    const other = startDevice(server, 5, storage.copy()).encryption;

    const migrating = startDevice(server, 5, storage).encryption;
    await migrating.init();
    server.failing.set('store_key_pair', 3);
    const steps = progress();
    expect(await migrating.createSigningKeyForExistingUser(PASSWORD, steps)).toMatchObject({
      message: 'store',
    });
    expect(steps.value.map(({ step }) => step)).not.toContain(KeyGenerationStep.GeneratingMEK);
    // A signing key whose upload failed is not in use yet, while the encryption keys remain
    // initialized.
    expect(await migrating.getPrivateSigningKey()).toBeNull();
    expect(migrating.initialized).toBe(true);

    // The reload completes the upload from what the storage kept: the server then has the device's
    // own signing key, and the encryption key is unchanged.
    const reloaded = startDevice(server, 5, storage).encryption;
    expect(await reloaded.init()).toBe(true);
    const own = await userKeyFingerprint((await reloaded.getPublicSigningKey())!);
    expect(await userKeyFingerprint(JSON.parse(server.record(5, 'signing', 'jwk')!['public_key']))).toBe(own);
    expect(await publicKeyOn(reloaded)).toBe(known);
    expect(server.masterKeys.size).toBe(1);

    // a device that asked for one at the same time takes the first one's
    expect(await other.createSigningKeyForExistingUser(PASSWORD, progress())).toBe(true);
    expect(await other.getMasterEncKey()).not.toBeNull();
    expect(await userKeyFingerprint((await other.getPublicSigningKey())!)).toBe(own);
    expect(await userKeyFingerprint(JSON.parse(server.record(5, 'signing', 'jwk')!['public_key']))).toBe(own);
  });

  it("are read in their old forms, and rest while the user's record says that encryption is off", async () => {
    const { encryption, storage } = await startWithKeys(5);
    const known = await publicKeyOn(encryption);
    const pem = await csw.exportRSAKeyAsPem((await encryption.getPrivateEncKey())!);
    const iv = csw.hexStr2Arr(storage.CACHE.get('im_iv'));
    const { key } = await csw.deriveAES_Key(undefined, 'secret', iv, 10_000, 'SHA-1' as never);
    // Builds the stored private key as an encrypted PEM instead of a JWK. AES-CBC takes an IV of
    // 16 bytes, so only that much of the stored value goes in here, while the key derivation above
    // gets all of it.
    const { ciphertext } = await csw.encryptTextAES_CBC(pem, key, iv.slice(0, 16), DataEncoding.HEX);
    await storage.setLSVAr('im_privateKey', ciphertext);
    await storage.setLSVAr(
      'im_publicKey',
      await csw.exportRSAKeyAsPem((await encryption.getPublicEncKey())!),
    );

    const { encryption: migrated, userInfo, injector } = startDevice(server, 5, storage);
    migrated.reset();
    expect(await publicKeyOn(migrated)).toBe(known);
    // Both halves of a pair have the same fingerprint, so this shows that the private key read
    // back belongs to the known public one.
    expect(await userKeyFingerprint((await migrated.getPrivateEncKey())!)).toBe(known);
    // Reading the old form has also rewritten it in the storage as a JWK.
    expect(storage.CACHE.get('im_privateKey')).toMatchObject({ kty: 'RSA' });

    const session = injector.get(TolvarinService);
    session.encryptionEnabled = false;
    // Missing settings are no statement about encryption, so the keys stay available even with the
    // session's flag off. Only an explicit false withholds them.
    userInfo['settings'] = null;
    expect(await migrated.getPrivateEncKey()).not.toBeNull();
    userInfo['settings'] = { encryption: false };
    expect(await migrated.getPrivateEncKey()).toBeNull();
    userInfo['settings'] = { encryption: true };
    session.encryptionEnabled = true;
    // The same key comes back once the setting is on again, so it was withheld and not deleted.
    expect(await userKeyFingerprint((await migrated.getPrivateEncKey())!)).toBe(known);
  });
});
