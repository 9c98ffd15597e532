/*
 * Checks when a chat key is handed over to a member and when it is kept back, and which contacts
 * count as verified. All tests share one key server, one device of user 5 and one chat, set up
 * once in `beforeAll`. What was handed over is read from `server.handedOver`, which the tests that
 * count it empty first. Tests that change the server's keys or the chat put them back when they
 * finish, since the next ones build on them.
 */
import { sleep } from '@base/sleep';
import { DataEncoding } from '@base/crypto/enums';
import { SubtleCryptoWrapper as csw } from '@base/crypto/subtle-crypto-wrapper';
import { userKeyFingerprint } from '@base/crypto/user-keys';
import { Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { isKeyOfChat } from '@core/storage/seen-encryption';
import { BehaviorSubject, firstValueFrom } from 'rxjs';
import { ChatFinder } from './chat-finder';
import { KeyHandlerService } from './key-handler.service';
import { MissingKey, type MissingKeys } from '../key-records';
import { startDevice } from '../testing/device';
import { KeyServer } from '../testing/key-server';
import { UnsignedReceiversService } from './unsigned-receivers.service';

const MEMBER = 12;
/**
 * Has keys on the server like the member, but is not in `chat.members`, so a refusal is due to
 * membership and not to missing keys.
 */
const OUTSIDER = 13;
const accessKey = csw.getRandomBytes(32);
const chat = Object.assign(new Chat(), { uniqueIdentifier: 'unique', members: [{ id: MEMBER }] });

let server: KeyServer;
let device: ReturnType<typeof startDevice>;
let handler: KeyHandlerService;
let memberPrivateKey: CryptoKey;
let fallbackPem: string;
/**
 * The user declines unless a test says otherwise.
 */
const confirm = vi.fn(async () => false);

// The order matters: `entry` wraps with the device's public key, so it can run only after
// `generateKeys`. `fallbackPem` is still unset in that first call, which is harmless because only
// the wrapped key is taken from it.
beforeAll(async () => {
  for (const method of ['error', 'warn', 'info'] as const)
    vi.spyOn(console, method).mockImplementation(() => {});
  server = await new KeyServer().start();
  const newKeys = (id: number) =>
    startDevice(server, id).encryption.generateKeys('pw', new BehaviorSubject<any[]>([]));
  await Promise.all([MEMBER, OUTSIDER].map(newKeys));
  // `ChatFinder` answers every id with the shared chat, and `confirm` takes the place of the
  // question to the user.
  device = startDevice(server, 5, undefined, [
    KeyHandlerService,
    { provide: ChatFinder, useValue: { forceFindChat: async () => chat } },
    { provide: UnsignedReceiversService, useValue: { confirm } },
  ]);
  await device.encryption.generateKeys('pw', new BehaviorSubject<any[]>([]));
  handler = device.injector.get(KeyHandlerService);
  chat.key = (await entry()).key;
  // This pair is not put on the server. Entries offer its public half as the member's key, and the
  // private half later shows what was wrapped with it.
  const pair = await csw.generateRSA_KeyPair('encryption' as never);
  memberPrivateKey = pair.privateKey;
  fallbackPem = await csw.exportRSAKeyAsPem(pair.publicKey);
});
afterAll(() => vi.restoreAllMocks());

/**
 * An entry as the server would send it, with the key wrapped for the device's own user, who must
 * open it before passing it on. `secret` is taken apart from the other changes because it has to
 * be encrypted first. RSA-OAEP is randomised, so two entries with the same secret still differ in
 * their `key` text.
 */
async function entry({ secret = accessKey, ...changes }: { secret?: typeof accessKey } = {}) {
  const publicKey = (await device.encryption.getPublicEncKey())!;
  return new MissingKey().deserialize({
    id: 3,
    unique_identifier: 'unique',
    key: await csw.encryptRSA_OAEP(publicKey, secret, DataEncoding.BASE64),
    foreign_user_id: MEMBER,
    foreign_public_key: fallbackPem,
    ...changes,
  });
}

describe('handing over a chat key', () => {
  // The space after the id keeps 12 from also matching 123.
  const keysOf = (userId: number) => [...server.keys].filter(([name]) => name.startsWith(`${userId} `));
  const forget = () => keysOf(MEMBER).forEach(([name]) => server.keys.delete(name));
  // Only the public key is exchanged; the rest of each record stays, so it no longer fits the key
  // beside it.
  const damage = () =>
    keysOf(MEMBER).forEach(([name, key]) => server.keys.set(name, { ...key, public_key: fallbackPem }));

  // Each row holds the receiver, the outcome, the changes to the entry and a step to run
  // beforehand.
  it.each<[string, 'handed over' | 'kept', object, (() => void)?]>([
    ['a member whose keys are signed', 'handed over', {}],
    ['a member who cannot be looked up', 'kept', {}, () => server.failing.set('get_public_keys', 1)],
    ['a member whose key was exchanged', 'kept', {}, damage],
    ['a member without keys, when the user cancels', 'kept', {}, forget],
    [
      'a member without keys, when the user agrees',
      'handed over',
      {},
      () => (forget(), confirm.mockResolvedValueOnce(true)),
    ],
    ['somebody outside the conversation', 'kept', { foreign_user_id: OUTSIDER }],
    ['a member, but the own copy does not open', 'kept', { key: btoa('damaged') }],
    ['a member, but it is the key of another chat', 'kept', { secret: csw.getRandomBytes(32) }],
    ['a member, but the entry belongs to an earlier key', 'kept', { unique_identifier: 'earlier' }],
  ])('to %s: %s', async (_, outcome, changes, prepare) => {
    // A shallow copy is enough, because `forget` removes records and `damage` replaces them, and
    // neither alters one in place.
    const keys = new Map(server.keys);
    onTestFinished(() => keys.forEach((key, name) => server.keys.set(name, key)));
    server.handedOver.length = 0;
    prepare?.();
    await handler.sendKeys(await entry(changes), ChatTypeEnum.Conversation);
    // A refusal does not reject `sendKeys`, so the outcome shows only in what reached the server.
    expect(server.handedOver.length).toBe(outcome === 'kept' ? 0 : 1);
  });

  it('serves only the member whose request was answered, whoever the server names beside them', async () => {
    const listed = await entry();
    // The outsider comes first, so code that simply took the first entry would fail here.
    server.missingKeys = [OUTSIDER, MEMBER].map((id) => ({ ...listed, foreign_user_id: id }));
    server.handedOver.length = 0;
    const missing = await handler.getMissingKeys(MEMBER);
    expect(await handler.sendMissingKeys(missing as MissingKeys)).toBe(true);
    expect(server.handedOver.map((form) => Number(form['user_id']))).toEqual([MEMBER]);
  });

  it('keeps a key that came with another chat, also where this one has none yet', async () => {
    const { key } = chat;
    onTestFinished(() => void (chat.key = key));
    // With no key of its own, the chat offers nothing to compare the entry's secret with.
    chat.key = '';
    server.handedOver.length = 0;
    const [free, taken] = [await entry(), await entry()];
    // Called for what it remembers, not for its result: this wrapped text now belongs to another
    // chat. `free` has the same secret but a different text, so it still goes out.
    isKeyOfChat(taken.key, 'channel9');
    for (const one of [free, taken]) await handler.sendKeys(one, ChatTypeEnum.Conversation);
    expect(server.handedOver.length).toBe(1);
  });

  it('asks once about a member who lacks the keys of many chats', async () => {
    confirm.mockClear();
    let answer!: (isAgreed: boolean) => void;
    // Stays open until `answer` is called, so all three hand-overs can wait on the same question.
    // The mock keeps this promise, and a test added below would find the user agreeing unless it
    // sets `confirm` again.
    confirm.mockReturnValue(new Promise((resolve) => (answer = resolve)));
    const wrapped = vi.spyOn(device.encryption, 'encryptAndSignKey');
    const keys = new Map(server.keys);
    onTestFinished(() => keys.forEach((key, name) => server.keys.set(name, key)));
    forget();
    const sent = [1, 2, 3].map(async (id) =>
      handler.sendKeys(Object.assign(await entry(), { id }), ChatTypeEnum.Channel),
    );
    // Answering before all three have wrapped their key could settle the question before the
    // others reach it, and the count of one would then say nothing about sharing it.
    await vi.waitFor(() => expect(wrapped).toHaveBeenCalledTimes(3), 20_000);
    await Promise.all(wrapped.mock.results.map(({ value }) => value));
    await sleep(); // now all three have asked
    answer(true);
    await Promise.all(sent);
    const { key } = server.handedOver.at(-1)!;
    // The member's keys are gone from the server, so the copy was wrapped with the public key
    // named in the entry, and its private half opens it.
    expect(await csw.decryptRSA_OAEP(memberPrivateKey, key, DataEncoding.BASE64)).toEqual(accessKey);
    expect(confirm).toHaveBeenCalledTimes(1);
  });
});

it('lists only contacts whose key the present signing key vouches for', async () => {
  const { security, encryption, verified } = device;
  const signingKey = server.record(MEMBER, 'signing', 'jwk')!['public_key'];
  const fingerprint = await userKeyFingerprint(JSON.parse(signingKey) as JsonWebKey);
  await firstValueFrom(security.storeVerifiedKey(fingerprint, MEMBER));
  const [stored] = server.verifiedKeys;
  // The same record under another user's id. What was signed for member 12 must not count for 13,
  // so the listing below has one entry and not two.
  server.verifiedKeys.push({ ...stored, user_id: String(OUTSIDER) });

  const records = await firstValueFrom(security.getVerifiedKeys());
  expect(records).toMatchObject([{ userId: MEMBER, keyFingerprint: fingerprint, signatureMatch: true }]);
  verified.set(records as never);
  expect(await encryption.isUserVerified({ id: MEMBER, publicSigningKey: signingKey })).toBe(true);
  const other = server.record(OUTSIDER, 'signing', 'jwk')!['public_key'];
  const { e, n, ...others } = JSON.parse(signingKey) as Record<string, string>;
  // Moves four characters from `n` to `e`. With "AQAB" and "wxyz1234" this gives "AQABwxyz" and
  // "1234": a different key, though both pairs join to "AQABwxyz1234". A comparison of the joined
  // text alone would accept it.
  const sameFingerprint = JSON.stringify({ ...others, e: e + n.slice(0, 4), n: n.slice(4) });
  for (const publicSigningKey of [other, sameFingerprint])
    expect(await encryption.isUserVerified({ id: MEMBER, publicSigningKey })).toBe(false);
});
