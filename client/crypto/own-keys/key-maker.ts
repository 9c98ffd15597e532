import { inject } from '@angular/core';
import { DataEncoding, KeyPurpose } from '@base/crypto/enums';
import type { KeyPairBundle } from '@base/crypto/key-formats';
import type { PubKeyEncryptedJWK } from '@base/crypto/protected-keys';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import {
  assembleKeySet,
  makeMasterKey,
  type ProtectedPrivateKey,
  type UserKeySet,
  userKeyFingerprint,
} from '@base/crypto/user-keys';
import { askToStay } from '@base/leave-page';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { StorageKey } from '@core/storage/storage-keys';
import { firstValueFrom } from 'rxjs';
import { KeyGenerationStep as Step } from '../encryption-records';
import { KeyApiService } from '../key-api.service';
import { AsyncCryptoService } from '../worker/async-crypto.service';
import { KeyGenerationError, KeyProgress, type ProgressStream } from './key-progress';
import { KeyUpload } from './key-upload';
import { KEY_STORAGE, type OwnKeys, type PairForms } from './own-keys';
import type { SigningKeys } from './signing-keys';

const UPLOADED_STEPS = {
  encryption: Step.UplodingEncKey,
  signing: Step.UploadingSigningKey,
  masterKey: Step.GeneratingMEK,
};
const STAY_TEXT = "Key generation in progress please don't close the page.";

export const confirmExit = (event: BeforeUnloadEvent): void => askToStay(event, STAY_TEXT);

/** Makes the user's keys, protects them with a password, and sees that the server and this device hold the same. */
export class KeyMaker {
  private readonly api = inject(KeyApiService);
  private readonly session = inject(TolvarinService);
  private readonly storage = inject(KEY_STORAGE);
  private readonly worker = inject(AsyncCryptoService);
  private readonly upload = new KeyUpload(this.api, this.storage);

  constructor(
    private readonly keys: OwnKeys,
    private readonly signingKeys: SigningKeys,
  ) {}

  /** Whether the user has made new keys on another device: those here open nothing that is written from now on. */
  async isReplaced(): Promise<boolean> {
    const { userInfo } = this.session;
    const own = await this.keys.getPublicEncKey();
    if (!own || !userInfo || this.upload.pendingFor(userInfo.id)) return false;
    const stored = await firstValueFrom(this.api.getPrivateKey('encryption', 'pem'));
    if (stored instanceof ApiError) return false;
    // The server has forgotten the old keys, and the other device may never store its new ones.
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
      const earlier = this.upload.pendingFor(userId);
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
      // Only now: if the user closed the page while keys are made, the lock would keep their other devices from making any.
      const locked = await firstValueFrom(this.api.lockKeyGeneration());
      if (locked !== true) return lockErrorOf(locked);
      const lateRefusal = await this.findOtherKeys(earlier, replaced);
      if (lateRefusal) return lateRefusal;

      const { publicKey } = encryption.cryptoKeyPair;
      const master = await makeMasterKey(publicKey, signing.cryptoKeyPair.privateKey);
      const keys = await assembleKeySet(userId, encryption, protectedKey, signing, master);
      done(Step.EncryptingSigningKey);
      console.info('[INFO] EncryptionService.generateKeys Key generation successfull.');

      await this.upload.keep(userId, keys);
      const reset = await firstValueFrom(this.api.resetEncryption());
      if (reset !== true) {
        // A refusal leaves the server as it was. Without an answer nobody knows: the next start looks.
        if (reset.status) await (earlier ? this.upload.keep(userId, earlier) : this.upload.forget());
        return KeyGenerationError.Generation;
      }
      return this.sendAndAdopt(keys, done);
    });
  }

  /**
   * For users from before there were signing keys. The password protects their private key anew. `start` loads what has
   * waited for a signing key.
   */
  createSigningKeyForExistingUser(
    password: string,
    progress: ProgressStream,
    start: () => Promise<unknown>,
  ): Promise<true | Error> {
    return this.whileOnPage('createSigningKeyForExistingUser', async () => {
      console.info(
        '[INFO] EncryptionService.createSigningKeyForExistingUser creating a signing key for existing user.',
      );
      const { done } = KeyProgress.forNewSigningKey(progress);
      const [made, encryption] = await Promise.all([this.makeSigningKey(done), this.keys.encryptionPair()]);
      const locked = await firstValueFrom(this.api.lockKeyGeneration());
      if (locked !== true) return lockErrorOf(locked);
      // Another device may have made one meanwhile. A second would make worthless what the first has signed.
      const stored = await firstValueFrom(this.api.getPrivateKey('signing', 'jwk'));
      if (stored instanceof ApiError) return KeyGenerationError.Other;
      const signing = stored ? await this.signingKeys.open(stored.privateKey as PubKeyEncryptedJWK) : made;
      if (stored && !(await this.signingKeys.isOwn(signing))) return KeyGenerationError.Other;
      const protectedKey = await this.protect(
        encryption.cryptoKeyPair.privateKey,
        signing.cryptoKeyPair.privateKey,
        password,
      );
      done(Step.EncryptingEncKey);

      const userId = this.userId();
      const keys = await assembleKeySet(userId, encryption, protectedKey, signing);
      done(Step.EncryptingSigningKey);
      await this.upload.keep(userId, keys);
      const result = await this.sendAndAdopt(keys, done);
      if (result === true) await start();
      return result;
    });
  }

  /** The own private encryption key under a password, in both forms. */
  async encryptPrivateEncKey(password: string): Promise<ProtectedPrivateKey> {
    const [{ privateKey }, signingKey] = await Promise.all([
      this.keys.encryptionPair().then(({ cryptoKeyPair }) => cryptoKeyPair),
      this.keys.getPrivateSigningKey(),
    ]);
    return this.protect(privateKey, signingKey, password);
  }

  /** Ends what an earlier run began: new keys of which the server holds only a part. */
  async finishUpload(): Promise<void> {
    try {
      const keys = this.upload.pendingFor(this.session.userInfo?.id ?? 0);
      if (!keys) return;
      // The lock comes first, or another device could make new keys between the look and the upload.
      if ((await firstValueFrom(this.api.lockKeyGeneration())) !== true) return;
      const isReplaced = await this.upload.isReplaced(keys);
      if (isReplaced === 'unknown') return;
      if (isReplaced) return await this.upload.forget();
      const result = await this.sendAndAdopt(keys);
      console.info(`[INFO] EncryptionService.init finished an earlier upload of new keys: ${result}`);
    } catch (error) {
      console.error('[ERROR] EncryptionService.init failed to finish an earlier upload of new keys', error);
    }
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
    window.addEventListener('beforeunload', confirmExit);
    try {
      const result = await work();
      if (result === true) return true;
      console.error(`[ERROR] EncryptionService.${name} ended with the error "${result}"`);
      return new Error(result);
    } catch (error) {
      console.error(`[ERROR] EncryptionService.${name} key generation failed because of `, error);
      return new Error(KeyGenerationError.Other);
    } finally {
      window.removeEventListener('beforeunload', confirmExit);
    }
  }

  private async sendAndAdopt(
    keys: UserKeySet,
    done: (step: Step) => void = () => {},
  ): Promise<true | KeyGenerationError> {
    if (!(await this.upload.send(keys, (part) => done(UPLOADED_STEPS[part]))))
      return KeyGenerationError.Store;
    await this.keys.adopt(keys.local);
    const signingFingerprint = await userKeyFingerprint(keys.local.publicSigningKey);
    await this.storage.setLSVAr(StorageKey.SigningFingerprint, signingFingerprint);
    await this.upload.forget();
    return true;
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
    const isOther = earlier ? await this.upload.isReplaced(earlier) : !!stored;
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
}

/** Only an answer tells that another device holds the lock. */
const lockErrorOf = (answer: false | ApiError): KeyGenerationError =>
  answer === false ? KeyGenerationError.Lock : KeyGenerationError.Other;
