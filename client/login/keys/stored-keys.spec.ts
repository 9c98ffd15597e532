/*
 * Tests how a new device gets hold of keys that another device has stored on a test key server.
 * Before each test a first device generates real keys, and the tests then start further devices
 * that share nothing with it but that server. They alter or remove server records, or make
 * requests fail, and check the outcome, what the device has stored, what was written to the server
 * and whether the user was asked. The last group creates the migration component to see when a
 * missing signing key is made.
 */
import { createComponent } from '@angular/core';
import { sleep } from '@base/sleep';
import { SubtleCryptoWrapper as csw } from '@base/crypto/subtle-crypto-wrapper';
import { DataEncoding } from '@base/crypto/enums';
import { privateKeyField, userKeyFingerprint } from '@base/crypto/user-keys';
import { TolvarinService } from '@core/session/tolvarin.service';
import { SigningKeyQuestion } from '@crypto/own-keys/signing-key-question';
import { StoredKeysService } from '@crypto/stored-keys.service';
import { DeviceStorage, startDevice } from '@crypto/testing/device';
import { KeyServer } from '@crypto/testing/key-server';
import { hashSync } from 'bcryptjs';
import { BehaviorSubject, lastValueFrom, of } from 'rxjs';
import { KeyMigrationComponent } from './key-migration.component';

const PASSWORD = 'key password';
const USER = 5;

/**
 * Plays the user who is asked about a signing key. The answer is yes unless a test overrides it.
 */
const confirm = vi.fn(async (_fingerprint: string) => true);
let server: KeyServer;
let privateKey: CryptoKey;

/** The user has keys, made on another device. */
beforeEach(async () => {
  // Failed unlocks are provoked on purpose here, so their console output is silenced.
  for (const method of ['error', 'warn', 'info'] as const)
    vi.spyOn(console, method).mockImplementation(() => {});
  server = await new KeyServer().start();
  const { encryption } = startDevice(server, USER);
  expect(await encryption.generateKeys(PASSWORD, new BehaviorSubject<any[]>([]))).toBe(true);
  privateKey = (await encryption.getPrivateEncKey())!;
  // The set-up itself writes to the server. Emptying the list lets a test assert exactly what
  // later devices have written.
  server.writes.length = 0;
  confirm.mockClear();
});
afterEach(() => vi.restoreAllMocks());

/**
 * Each call gets storage of its own by default, so two calls behave like two separate devices.
 */
function startNewDevice(storage = new DeviceStorage()) {
  const session = {
    userInfo: { id: USER, settings: { encryption: true } },
    encryptionEnabled: true,
    baseUrl: 'https://host.test',
    clientSecret: 'secret',
    deviceId: 'new device',
    serverPublicKey: server.publicKeyPem,
    showChangelog$: new BehaviorSubject(false),
  };
  const device = startDevice(server, USER, storage, [
    StoredKeysService,
    { provide: SigningKeyQuestion, useValue: { confirm } },
    { provide: TolvarinService, useValue: session },
  ]);
  return { ...device, storedKeys: device.injector.get(StoredKeysService) };
}

const hasKeys = ({ storage }: { storage: DeviceStorage }) => !!storage.CACHE.get('im_privateKey');

describe('keys that the server keeps', () => {
  it('open with the key password alone, and a failed look-up leaves the device as it was', async () => {
    const device = startNewDevice();
    expect(await device.storedKeys.unlock('wrong password')).toBe('wrongPassword');
    // For each value of turn the password is right but a look-up fails. The outcome has to be
    // 'noAnswer' each time, not 'wrongPassword' or 'noKey', and no private key may be left behind.
    for (const turn of [1, 2, 3]) {
      server.failing.set('get_private_key', turn);
      expect(await device.storedKeys.unlock(PASSWORD)).toBe('noAnswer');
    }
    expect(hasKeys(device)).toBe(false);

    // A leftover of an earlier key set must be gone after the unlock, which the null below checks.
    await device.storage.setLSVAr('im_mek', { kty: 'oct', k: 'of an earlier set' });
    expect(await device.storedKeys.unlock(PASSWORD)).toBe('done');
    expect(device.storage.CACHE.get('im_mek')).toBeNull();
    expect(await device.encryption.getPrivateSigningKey()).not.toBeNull();
    // Unlocking keys in the current form neither writes to the server nor asks the user.
    expect(server.writes).toEqual([]);
    expect(confirm).not.toHaveBeenCalled();
  });

  it('open in either form, as a change of the password may have reached only one', async () => {
    // With the JWK record gone, the unlock has to work from the PEM record.
    server.keys.delete(`${USER} encryption jwk`);
    expect(await startNewDevice().storedKeys.unlock(PASSWORD)).toBe('done');
    // The PEM cannot say which signing key is the user's.
    expect(confirm).toHaveBeenCalledTimes(1);
    server.keys.clear();
    expect(await startNewDevice().storedKeys.unlock(PASSWORD)).toBe('noKey');
  });

  it('are accepted from a file only when they belong to the account', async () => {
    const device = startNewDevice();
    const other = await csw.generateRSA_KeyPair('encryption' as never);
    const pem = await csw.exportRSAKeyAsPem(privateKey);
    // In order: a valid key of someone else, JSON without an encryption key, JSON that is not an
    // object, and the PEM from the server record, which is still under the key password.
    const files: [string, string][] = [
      [JSON.stringify({ encryption: await csw.exportKeyAsJWK(other.privateKey) }), 'differentKey'],
      [JSON.stringify({ signing: {} }), 'invalidFile'],
      ['null', 'invalidFile'],
      [JSON.parse(server.record(USER, 'encryption', 'pem')!['private_key']).private, 'invalidFile'],
    ];
    for (const [text, outcome] of files) expect(await device.storedKeys.importFile(text)).toBe(outcome);
    expect(hasKeys(device)).toBe(false);
    // The device that refused four files still accepts the right one, so the refusals left nothing
    // that blocks it.
    expect(await device.storedKeys.importFile(pem)).toBe('done');

    const jwk = await csw.exportKeyAsStrJWK(privateKey);
    expect(await startNewDevice().storedKeys.importFile(JSON.stringify({ encryption: jwk }))).toBe('done');
  });
});

describe('a signing key of the server, made for the public key of the user', () => {
  // Returns the server's own record, not a copy: the helpers below change it in place, and devices
  // then receive the changed version.
  const stored = (type: 'encryption' | 'signing', format: 'pem' | 'jwk' = 'jwk') =>
    server.record(USER, type, format)!;

  /** Everything that the server can make without the key password. */
  async function swapSigningKey() {
    // Wrapping the forged key takes nothing but the user's public key, so it decrypts correctly on
    // the user's device. Only a comparison of fingerprints can tell it from the right one.
    const { publicKey, privateKey: forged } = await csw.generateRSA_KeyPair('signing' as never);
    const receiver = await csw.RSA_OAEP_publicKeyFromPem(stored('encryption', 'pem')['public_key']);
    const { BASE64 } = DataEncoding;
    const wrapped = await csw.encryptRSAPrivateKeyAsJWKWithPublicKey(forged, receiver, BASE64);
    Object.assign(stored('signing'), {
      public_key: await csw.exportKeyAsStrJWK(publicKey),
      private_key: privateKeyField({ privateKey: wrapped }),
    });
    return userKeyFingerprint(publicKey);
  }

  /** As clients stored it that did not note the signing key. */
  async function useOldSeal() {
    // The private key and its password stay the same. Just the seal is replaced by one that names
    // no signing key.
    const jwk = await csw.encryptRSAPrivateKeyAsJWKWithPassphrase(privateKey, PASSWORD, DataEncoding.BASE64);
    stored('encryption')['private_key'] = privateKeyField({ privateKey: jwk });
  }

  it('is refused, and nothing is stored', async () => {
    await swapSigningKey();
    const device = startNewDevice();
    // The seal names the right signing key here, so the mismatch is decided without asking the
    // user.
    expect(await device.storedKeys.unlock(PASSWORD)).toBe('foreignSigningKey');
    expect(hasKeys(device)).toBe(false);
    expect(confirm).not.toHaveBeenCalled();

    // Neither does a device take it that has its private key already.
    await device.storage.setLSVAr('im_signingKeyFingerprint', 'of the right one');
    await device.encryption.setPrivateEncKey(privateKey);
    const wrapped = JSON.parse(stored('signing')['private_key']);
    expect(await device.encryption.importPrivateSigningKey(wrapped)).toBe(false);
  });

  it('is shown to a user whose private key was protected before it named the right one', async () => {
    await useOldSeal();
    const forged = await swapSigningKey();
    // Declines the next question only. After that the default answer applies again.
    confirm.mockResolvedValueOnce(false);
    const device = startNewDevice();
    // A refusal by the user ends in the same outcome as a mismatch that the device finds itself.
    expect(await device.storedKeys.unlock(PASSWORD)).toBe('foreignSigningKey');
    expect(confirm).toHaveBeenCalledWith(forged);
    expect(hasKeys(device)).toBe(false);
  });

  it('is looked for only once: the right one is noted when the user has agreed', async () => {
    await useOldSeal();
    expect(await startNewDevice().storedKeys.unlock(PASSWORD)).toBe('done');
    // unlock() does not wait for this write, so the test polls for up to 15 seconds. Exactly one
    // write is expected.
    await vi.waitFor(() => expect(server.writes).toEqual(['store_key_pair']), 15_000);
    // This second device reads the updated record, so the count below stays at one for both
    // unlocks together.
    expect(await startNewDevice().storedKeys.unlock(PASSWORD)).toBe('done');
    expect(confirm).toHaveBeenCalledTimes(1);
  });
});

describe('a missing signing key', () => {
  function openDashboard(device: ReturnType<typeof startNewDevice>) {
    // The account password differs from the key password. A bcrypt cost of 4, the lowest there is,
    // keeps the hashing quick.
    vi.spyOn(device.security, 'getPassword').mockReturnValue(of(hashSync('account password', 4)));
    const dashboard = createComponent(KeyMigrationComponent, { environmentInjector: device.injector });
    return dashboard;
  }

  it('is made without asking again for the password, and leaves the other keys alone', async () => {
    // Noted first, to show at the end that the encryption key on the server is still the same one.
    const known = await userKeyFingerprint(privateKey);
    server.keys.delete(`${USER} signing jwk`);
    const device = startNewDevice();
    await device.storedKeys.unlock(PASSWORD);
    openDashboard(device);
    await vi.waitFor(() => expect(server.record(USER, 'signing', 'jwk')).toBeTruthy(), 15_000);
    const { public_key } = server.record(USER, 'encryption', 'pem')!;
    expect(await userKeyFingerprint(await csw.RSA_OAEP_publicKeyFromPem(public_key))).toBe(known);
  });

  it('is not concluded from a look-up that failed', async () => {
    const device = startNewDevice();
    await device.storedKeys.unlock(PASSWORD);
    // The signing key is removed from the device alone. The server still holds it, so making a new
    // one would be wrong.
    await device.encryption.setPrivateSigningKey(null);
    server.failing.set('get_private_key', 1);
    const begin = vi.spyOn(device.storedKeys, 'test');
    const asked = vi.spyOn(device.security, 'getPrivateKey');
    openDashboard(device);
    // The order of the waits gives the last check its meaning: the look-up has started, its
    // answers have settled, and the component has had time to react. An earlier check would pass
    // simply because nothing had happened yet.
    await vi.waitFor(() => expect(asked).toHaveBeenCalled());
    await Promise.allSettled(asked.mock.results.map(({ value }) => lastValueFrom(value)));
    await sleep();
    expect(begin).not.toHaveBeenCalled();
  });
});
