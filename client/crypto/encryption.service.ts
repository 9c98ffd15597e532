import { Injectable, inject } from '@angular/core';
import { DataEncoding, KeyPurpose } from '@base/crypto/enums';
import { generateDifferentRSAFormats, type KeyPairBundle } from '@base/crypto/key-formats';
import type { PubKeyEncryptedJWK, SealedPrivateKey } from '@base/crypto/protected-keys';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import {
  assembleKeySet,
  makeMasterKey,
  openMasterKey,
  type ProtectedPrivateKey,
  type UserKeySet,
  userKeyFingerprint,
} from '@base/crypto/user-keys';
import { askToStay } from '@base/leave-page';
import { type ComponentLog, LOG } from '@core/logging/log';
import { KeyGenerationError } from './key-progress';
import { StorageKey } from '@core/storage/storage-keys';
import { ApiError } from '@core/request/api-error';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { BehaviorSubject, firstValueFrom } from 'rxjs';
import { ChatEncryption } from './chat-keys/chat-encryption';
import { DeviceEncryption } from './device-encryption';
import { KeyGenerationStep as Step } from './encryption-records';
import { KeyProgress, type ProgressStream } from './key-progress';
import { KeyUpload } from './key-upload';
import { SigningKeyQuestion } from './signing-key-question';

type PairForms = Pick<KeyPairBundle, 'cryptoKeyPair' | 'jwks'>;

const UPLOADED_STEPS = {
  encryption: Step.UplodingEncKey,
  signing: Step.UploadingSigningKey,
  masterKey: Step.GeneratingMEK,
};
const STAY_TEXT = "Key generation in progress please don't close the page.";

/** The signed-in user's keys from their making to their use; what they encrypt in chats is in `ChatEncryption`. */
@Injectable({ providedIn: 'root' })
export class EncryptionService extends ChatEncryption {
  readonly megolmEncryptionService = inject(DeviceEncryption);
  private readonly developerTools = inject(DeveloperToolsService);
  private readonly signingKeyQuestion = inject(SigningKeyQuestion);

  readonly initialized$ = new BehaviorSubject(false);
  /** The key password typed at login, for the step that follows it. Never stored. */
  tempEncPass = '';
  private readonly keyUpload = new KeyUpload(this.api, this.storage);

  /** Whether a password is the one behind a bcrypt hash. */
  static async comparePassword(password: string, hash: string): Promise<boolean> {
    try {
      const { compare } = await import('bcryptjs');
      return await compare(password, hash);
    } catch (error) {
      const failure = 'an error occured while running bcrypt compare';
      console.error(`[ERROR] EncryptionService.comparePassword ${failure}`, error);
      return false;
    }
  }

  static confirmExit(this: void, event: BeforeUnloadEvent): void {
    askToStay(event, STAY_TEXT);
  }

  get initialized(): boolean {
    return this.initialized$.value;
  }
  set initialized(initialized: boolean) {
    this.initialized$.next(initialized);
  }

  /** Loads the keys of this device. False: there are none, and the user has to make or import them. */
  async init(): Promise<boolean> {
    await this.finishUpload();
    const keys: Record<'private key' | 'signing key' | 'master key', CryptoKey | null> = {
      'private key': null,
      'signing key': null,
      'master key': null,
    };
    try {
      keys['private key'] = await this.getPrivateEncKey();
      keys['signing key'] = await this.getPrivateSigningKey();
      keys['master key'] = await this.getMasterEncKey();
      await this.getServerPublicKey();
    } catch {
      // what did not load counts as absent
    }
    this.initialized = !!keys['private key'];
    if (this.initialized && !keys['master key'] && (await this.loadOrGenerateMEK()))
      keys['master key'] = await this.getMasterEncKey();
    if (this.usesMegolm) await this.initDeviceEncryption();

    const presence = Object.entries(keys).map(([name, key]) => `${name}: ${!!key}`);
    const { libraryLoaded, ready } = this.megolmEncryptionService;
    const lines = [...presence, `olm library loaded: ${libraryLoaded}`, `olm account ready: ${ready}`].join(
      '\n',
    );
    console.info(
      `[INFO] EncryptionService.init encryption service initialized : ${this.initialized}\n${lines}`,
    );
    return this.initialized;
  }

  /** Whether the user has made new keys on another device: those here open nothing that is written from now on. */
  async isReplaced(): Promise<boolean> {
    const { userInfo } = this.session;
    const own = await this.getPublicEncKey();
    if (!own || !userInfo || this.keyUpload.pendingFor(userInfo.id)) return false;
    const stored = await firstValueFrom(this.api.getPrivateKey('encryption', 'pem'));
    if (stored instanceof ApiError) return false;
    // That device may have broken off, and never go on.
    if (!stored) return true;
    const present = await SubtleCryptoWrapper.RSA_OAEP_publicKeyFromPem(stored.publicKey);
    return !(await SubtleCryptoWrapper.compareRSA_PublicKeys(own, present));
  }

  /**
   * Makes a new user's keys, or new keys in place of lost ones. Everything is made, wrapped and signed before the
   * server forgets the old keys, and this device uses the new ones once the server holds them all. `replaced`: the
   * public key of the only ones that may go, null if there were none.
   */
  generateKeys(password: string, progress: ProgressStream, replaced?: string | null): Promise<true | Error> {
    return this.whileOnPage('generateKeys', async () => {
      console.info('[INFO] EncryptionService.generateKeys generating encryption and signing keys for user.');
      const { done } = KeyProgress.forNewKeys(progress);
      const userId = this.userId();
      const earlier = this.keyUpload.pendingFor(userId);
      const refusal = await this.findOtherKeys(earlier, replaced);
      if (refusal) return refusal;
      const [encryption, signing] = await Promise.all([
        this.makeEncryptionKey(earlier).then((pair) => {
          done(Step.GeneratingEncKey);
          return pair;
        }),
        this.makeSigningKey(done),
      ]);
      const protectedKey = await this.protect(
        encryption.cryptoKeyPair.privateKey,
        signing.cryptoKeyPair.privateKey,
        password,
      );
      done(Step.EncryptingEncKey);
      // Not before: whoever closes the page while keys are made would lock out their other devices.
      const locked = await firstValueFrom(this.api.lockKeyGeneration());
      if (locked !== true) return lockErrorOf(locked);
      const lateRefusal = await this.findOtherKeys(earlier, replaced);
      if (lateRefusal) return lateRefusal;

      const { publicKey } = encryption.cryptoKeyPair;
      const master = await makeMasterKey(publicKey, signing.cryptoKeyPair.privateKey);
      const keys = await assembleKeySet(userId, encryption, protectedKey, signing, master);
      done(Step.EncryptingSigningKey);
      console.info('[INFO] EncryptionService.generateKeys Key generation successfull.');

      await this.keyUpload.keep(userId, keys);
      const reset = await firstValueFrom(this.api.resetEncryption());
      if (reset !== true) {
        // A refusal leaves the server as it was. Without an answer nobody knows: the next start looks.
        if (reset.status) await (earlier ? this.keyUpload.keep(userId, earlier) : this.keyUpload.forget());
        return KeyGenerationError.Generation;
      }
      return this.sendAndAdopt(keys, done);
    });
  }

  /** For users from before there were signing keys. The password protects their private key anew. */
  createSigningKeyForExistingUser(password: string, progress: ProgressStream): Promise<true | Error> {
    return this.whileOnPage('createSigningKeyForExistingUser', async () => {
      console.info(
        '[INFO] EncryptionService.createSigningKeyForExistingUser creating a signing key for existing user.',
      );
      const { done } = KeyProgress.forNewSigningKey(progress);
      const [made, encryption] = await Promise.all([this.makeSigningKey(done), this.ownEncryptionPair()]);
      const locked = await firstValueFrom(this.api.lockKeyGeneration());
      if (locked !== true) return lockErrorOf(locked);
      // Another device may have made one meanwhile. A second would make worthless what the first has signed.
      const stored = await firstValueFrom(this.api.getPrivateKey('signing', 'jwk'));
      if (stored instanceof ApiError) return KeyGenerationError.Other;
      const signing = stored ? await this.openSigningPair(stored.privateKey as PubKeyEncryptedJWK) : made;
      if (stored && !(await this.isOwnSigningKey(signing))) return KeyGenerationError.Other;
      const protectedKey = await this.protect(
        encryption.cryptoKeyPair.privateKey,
        signing.cryptoKeyPair.privateKey,
        password,
      );
      done(Step.EncryptingEncKey);

      const userId = this.userId();
      const keys = await assembleKeySet(userId, encryption, protectedKey, signing);
      done(Step.EncryptingSigningKey);
      await this.keyUpload.keep(userId, keys);
      const result = await this.sendAndAdopt(keys, done);
      // The master key and the device encryption have waited for a signing key.
      if (result === true) await this.init();
      return result;
    });
  }

  /** Opens the signing key that the server keeps under this user's encryption key, and takes it if it is the user's. */
  async importPrivateSigningKey(wrapped: PubKeyEncryptedJWK): Promise<boolean> {
    try {
      const pair = await this.openSigningPair(wrapped);
      if (!(await this.isOwnSigningKey(pair))) return false;
      const { privateKey, publicKey } = pair.cryptoKeyPair;
      await Promise.all([this.setPrivateSigningKey(privateKey), this.setPublicSigningKey(publicKey)]);
      return true;
    } catch {
      const given = [wrapped?.ciphertext, wrapped?.encryptedKEK, wrapped?.iv].map((field) => !!field).join();
      console.error(
        `[ERROR] EncryptionService.decryptPrivateSigningKey failed to decrypt the private signing key ciphertext: ${given}`,
      );
      return false;
    }
  }

  /**
   * Stores a private key that came to this device, with the signing key that the server keeps for it. Nothing is
   * stored when that is not the user's own.
   */
  async takePrivateKey(
    { key, signingFingerprint }: SealedPrivateKey,
    signing: PubKeyEncryptedJWK | null,
  ): Promise<boolean> {
    const pair = signing && (await this.openSigningPair(signing, key).catch(() => null));
    const known = pair ? await this.confirmedFingerprint(pair, signingFingerprint) : signingFingerprint;
    if (pair && !known) return false;
    await Promise.all([
      this.setPublicEncKey(await SubtleCryptoWrapper.RSA_OAEP_publicKeyFromPrivateKey(key)),
      this.setPrivateEncKey(key),
      // Others may be left of a set that was replaced on another device. The dashboard tries again to get what is missing.
      this.setPublicSigningKey(pair?.cryptoKeyPair.publicKey ?? null),
      this.setPrivateSigningKey(pair?.cryptoKeyPair.privateKey ?? null),
      this.setMasterEncKey(null),
      this.storage.setLSVAr(StorageKey.SigningFingerprint, known),
    ]);
    return true;
  }

  /** The own private encryption key under a password, in both forms. */
  async encryptPrivateEncKey(password: string): Promise<ProtectedPrivateKey> {
    const [{ privateKey }, signingKey] = await Promise.all([
      this.ownEncryptionPair().then(({ cryptoKeyPair }) => cryptoKeyPair),
      this.getPrivateSigningKey(),
    ]);
    return this.protect(privateKey, signingKey, password);
  }

  /** Makes a master key and stores it with the server. Whoever holds the lock already skips taking it. */
  async generateMEK(skipLock = false): Promise<boolean> {
    try {
      if (!skipLock && (await firstValueFrom(this.api.lockKeyGeneration())) !== true) {
        console.error('[ERROR] EncryptionService.generateMEK failed to lock key generation.');
        return false;
      }
      const [publicKey, signingKey] = await Promise.all([
        this.getPublicEncKey(),
        this.getPrivateSigningKey(),
      ]);
      if (!publicKey || !signingKey) throw new Error('A master key needs the public and the signing key.');
      const { key, entry } = await makeMasterKey(publicKey, signingKey);
      const stored = await firstValueFrom(
        this.api.storeMasterEncryptionKey(entry.ciphertext, entry.signature),
      );
      if (stored !== true) {
        console.error(
          '[ERROR] EncryptionService.generateMEK failed to store MEK on server, see error',
          stored,
        );
        return false;
      }
      await this.adoptKeys({ masterKey: key });
      return true;
    } catch (error) {
      console.error('[ERROR] EncryptionService.generateMEK failed to generate MEK', error);
      return false;
    }
  }

  /** Only a server that answers "none" lets a new master key replace the old: it would make older backups unreadable. */
  async loadOrGenerateMEK(): Promise<boolean> {
    try {
      const [signingKey, privateKey] = await Promise.all([
        this.getPublicSigningKey(),
        this.getPrivateEncKey(),
      ]);
      if (!signingKey || !privateKey) throw new Error('A master key needs the signing and the private key.');
      let entry = await firstValueFrom(this.api.getMasterEncryptionKey());
      if (entry === null) {
        console.info("[INFO] EncryptionService.loadMEK user doesn't have a MEK, generating new one.");
        if ((await firstValueFrom(this.api.lockKeyGeneration())) !== true) return false;
        // Another device may have made one until this one got the lock.
        entry = await firstValueFrom(this.api.getMasterEncryptionKey());
        if (entry === null) return await this.generateMEK(true);
      }
      if (entry instanceof ApiError) throw entry;

      const key = await openMasterKey(entry, signingKey, privateKey);
      if (!key) {
        console.error(
          '[ERROR] EncryptionService.loadMEK MEK loaded from Server has invalid signature, not using.',
        );
        return false;
      }
      await this.setMasterEncKey(key);
      console.info(
        '[INFO] EncryptionService.loadMEK MEK loaded from server successfully and its signature has been verified',
      );
      return true;
    } catch (error) {
      console.error(
        '[ERROR] EncryptionService.loadMEK failed to retrieve/generate new MEK, see error',
        error,
      );
      return false;
    }
  }

  /** Forgets the keys in memory; those in storage stay until the session ends. */
  reset(): void {
    console.info('[INFO] EncryptionService.reset resetting encryption');
    this.initialized = false;
    this.dropReadyKeys();
  }

  @LOG('EncryptionService')
  async getLog(): Promise<ComponentLog> {
    return {
      initialized: this.initialized,
      accessKeyStoreSize: this.accessKeyStore.size,
      verifiedUsersSize: this.verifiedUsersSize,
      serverPublicKey: this.isServerKeyReady,
      ...this.describeKeys(),
    };
  }

  private get usesMegolm(): boolean {
    return this.developerTools.isFlagEnabled(DeveloperFlags.Megolm);
  }

  private userId(): number {
    const id = this.session.userInfo?.id;
    if (!id) throw new Error('Keys are made for a signed-in user only.');
    return id;
  }

  /**
   * Keeps the page open while keys are made, and turns whatever goes wrong into an error value. The keys in use stay
   * in use then: nothing has replaced them.
   */
  private async whileOnPage(
    name: string,
    work: () => Promise<true | KeyGenerationError>,
  ): Promise<true | Error> {
    window.addEventListener('beforeunload', EncryptionService.confirmExit);
    try {
      const result = await work();
      if (result === true) return true;
      console.error(`[ERROR] EncryptionService.${name} ended with the error "${result}"`);
      return new Error(result);
    } catch (error) {
      console.error(`[ERROR] EncryptionService.${name} key generation failed because of `, error);
      return new Error(KeyGenerationError.Other);
    } finally {
      window.removeEventListener('beforeunload', EncryptionService.confirmExit);
    }
  }

  private async sendAndAdopt(
    keys: UserKeySet,
    done: (step: Step) => void = () => {},
  ): Promise<true | KeyGenerationError> {
    if (!(await this.keyUpload.send(keys, (part) => done(UPLOADED_STEPS[part]))))
      return KeyGenerationError.Store;
    await this.adoptKeys(keys.local);
    const signingFingerprint = await userKeyFingerprint(keys.local.publicSigningKey);
    await this.storage.setLSVAr(StorageKey.SigningFingerprint, signingFingerprint);
    await this.keyUpload.forget();
    return true;
  }

  /** Ends what an earlier run began: new keys of which the server holds only a part. */
  private async finishUpload(): Promise<void> {
    try {
      const keys = this.keyUpload.pendingFor(this.session.userInfo?.id ?? 0);
      if (!keys) return;
      // The lock comes first, or another device could make new keys between the look and the upload.
      if ((await firstValueFrom(this.api.lockKeyGeneration())) !== true) return;
      const isReplaced = await this.keyUpload.isReplaced(keys);
      if (isReplaced === 'unknown') return;
      if (isReplaced) return await this.keyUpload.forget();
      const result = await this.sendAndAdopt(keys);
      console.info(`[INFO] EncryptionService.init finished an earlier upload of new keys: ${result}`);
    } catch (error) {
      console.error('[ERROR] EncryptionService.init failed to finish an earlier upload of new keys', error);
    }
  }

  /** The server may hold a part of an earlier attempt on this device; anything else was made elsewhere. */
  private async findOtherKeys(
    earlier: UserKeySet | null,
    replaced: string | null | undefined,
  ): Promise<KeyGenerationError | null> {
    if (replaced === undefined) return null;
    const stored = await firstValueFrom(this.api.getPrivateKey('encryption', 'pem'));
    if (stored instanceof ApiError) return KeyGenerationError.NoAnswer;
    if (stored && stored.publicKey === replaced) return null;
    const isOther = earlier ? await this.keyUpload.isReplaced(earlier) : !!stored;
    if (isOther === 'unknown') return KeyGenerationError.NoAnswer;
    return isOther ? KeyGenerationError.Exists : null;
  }

  /** Others may already have wrapped chat keys for the public key of an earlier attempt, so that one is kept. */
  private async makeEncryptionKey(earlier: UserKeySet | null): Promise<PairForms> {
    if (!earlier?.masterKey) return this.worker.generateKeyPair(KeyPurpose.Encryption);
    const { publicEncKey, privateEncKey } = earlier.local;
    const [publicKey, privateKey] = await Promise.all([
      SubtleCryptoWrapper.RSA_OAEP_PublicKeyFromJWK(publicEncKey),
      SubtleCryptoWrapper.RSA_OAEP_PrivateKeyFromJWK(privateEncKey),
    ]);
    return {
      cryptoKeyPair: { publicKey, privateKey },
      jwks: { public: publicEncKey, private: privateEncKey },
    };
  }

  private async makeSigningKey(done: (step: Step) => void): Promise<KeyPairBundle> {
    const bundle = await this.worker.generateKeyPair(KeyPurpose.Signing);
    done(Step.GeneratingSignKey);
    return bundle;
  }

  private async openSigningPair(wrapped: PubKeyEncryptedJWK, opener?: CryptoKey): Promise<KeyPairBundle> {
    const privateEncKey = opener ?? (await this.getPrivateEncKey());
    if (!privateEncKey) throw new Error('There is no private encryption key on this device.');
    const privateKey = await SubtleCryptoWrapper.RSA_SSA_privateKeyFromEncryptedJWK(wrapped, privateEncKey);
    const publicKey = await SubtleCryptoWrapper.RSA_SSA_publicKeyFromPrivateKey(privateKey);
    return generateDifferentRSAFormats({ privateKey, publicKey });
  }

  /** Anybody can wrap a signing key for the user's public key. What came with the private one tells which is theirs. */
  private async isOwnSigningKey(pair: KeyPairBundle): Promise<boolean> {
    const stored = this.storage.CACHE.get(StorageKey.SigningFingerprint) as string | null | undefined;
    const known = await this.confirmedFingerprint(pair, stored ?? null);
    if (known && !stored) await this.storage.setLSVAr(StorageKey.SigningFingerprint, known);
    return !!known;
  }

  /** Null: it is another one, or the user did not agree to one of which nothing is known. */
  private async confirmedFingerprint(
    { cryptoKeyPair }: KeyPairBundle,
    known: string | null,
  ): Promise<string | null> {
    const fingerprint = await userKeyFingerprint(cryptoKeyPair.publicKey);
    if (known === fingerprint) return known;
    if (!known) return (await this.signingKeyQuestion.confirm(fingerprint)) ? fingerprint : null;
    console.error("[ERROR] EncryptionService the server keeps a signing key that is not this user's");
    return null;
  }

  private async ownEncryptionPair(): Promise<PairForms> {
    const [publicKey, privateKey] = await Promise.all([this.getPublicEncKey(), this.getPrivateEncKey()]);
    if (!publicKey || !privateKey) throw new Error('There is no encryption key on this device.');
    const [publicJwk, privateJwk] = await Promise.all(
      [publicKey, privateKey].map((key) => SubtleCryptoWrapper.exportKeyAsJWK(key)),
    );
    return { cryptoKeyPair: { publicKey, privateKey }, jwks: { public: publicJwk, private: privateJwk } };
  }

  private async protect(
    key: CryptoKey,
    signingKey: CryptoKey | null,
    password: string,
  ): Promise<ProtectedPrivateKey> {
    const fingerprint = signingKey && (await userKeyFingerprint(signingKey));
    const [pem, jwk] = await Promise.all([
      this.worker.encryptKeyAsPem(key, password),
      SubtleCryptoWrapper.encryptRSAPrivateKeyAsJWKWithPassphrase(
        key,
        password,
        DataEncoding.BASE64,
        fingerprint,
      ),
    ]);
    return { pem, jwk };
  }

  private async initDeviceEncryption(): Promise<void> {
    await this.megolmEncryptionService.init(
      await this.getPrivateSigningKey(),
      await this.getPublicSigningKey(),
      await this.getMasterEncKey(),
    );
  }
}

/** Only an answer tells that another device holds the lock. */
const lockErrorOf = (answer: false | ApiError): KeyGenerationError =>
  answer === false ? KeyGenerationError.Lock : KeyGenerationError.Other;
