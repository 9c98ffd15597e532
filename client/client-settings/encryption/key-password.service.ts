/*
 * Re-encrypts the user's private encryption key under a new password and stores it on the server
 * in two forms, PEM and JWK. change() wraps run(), which looks for a signing key, proves the
 * current password by opening the stored key, compares that key with the local one, rejects the
 * account password and only then writes. With a signing key it writes through store(); without
 * one, EncryptionService creates the signing key along the way. Errors that the server returns as
 * values are thrown by answered() and turned into results in change().
 */
import { inject, Injectable } from '@angular/core';
import { type PubKeyEncryptedJWK } from '@base/crypto/protected-keys';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import { ApiError } from '@core/request/api-error';
import { ServerErrorCode } from '@core/request/server-error-code';
import { type KeyGenerationProgress, KeyGenerationStep as Step } from '@crypto/encryption-records';
import { EncryptionService } from '@crypto/encryption.service';
import { KeyGenerationError, markDone } from '@crypto/own-keys/key-progress';
import { SecurityService } from '@crypto/security.service';
import { BehaviorSubject, firstValueFrom } from 'rxjs';
import { OwnAccountService } from '../own-account.service';
import { openStoredKey } from './open-stored-key';

export type KeyPasswordResult =
  'success' | 'wrongPassword' | 'accountPassword' | 'locked' | 'halfDone' | 'noConnection' | 'failed';

/**
 * Both step lists begin with these two, which run() ticks off itself before anything is written.
 */
const CHECKS = [Step.CheckingEncPassword, Step.ComparingEncPassword];
const WITH_SIGNING_KEY = [...CHECKS, Step.EncryptingEncKey, Step.UplodingEncKey];
/**
 * Seven steps instead of four. Those after the checks are left to
 * createSigningKeyForExistingUser(), which receives progress$ for that purpose.
 */
const WITHOUT_SIGNING_KEY = [
  ...CHECKS,
  Step.GeneratingSignKey,
  Step.EncryptingEncKey,
  Step.EncryptingSigningKey,
  Step.UplodingEncKey,
  Step.UploadingSigningKey,
];

/** Changes the password under which the server keeps the user's private key. */
@Injectable()
export class KeyPasswordService {
  private readonly security = inject(SecurityService);
  private readonly encryption = inject(EncryptionService);
  private readonly own = inject(OwnAccountService);

  readonly progress$ = new BehaviorSubject<KeyGenerationProgress[]>([]);
  /** A change was sent but not confirmed, so the server may have made it. */
  private isInDoubt = false;

  /**
   * Resolves with a result even when something throws. Doubt is lifted only by a success, so after
   * 'noConnection' or 'halfDone' the next attempt still knows about the earlier one.
   */
  async change(current: string, wanted: string): Promise<KeyPasswordResult> {
    this.progress$.next([]);
    try {
      const result = await this.run(current, wanted);
      if (result === 'success') this.isInDoubt = false;
      return result;
    } catch (error) {
      if (error instanceof ApiError) return failureOf(error);
      console.error('[ERROR] EncryptionSettings.changeKeyPassword the change failed', error);
      return 'failed';
    }
  }

  private async run(current: string, wanted: string): Promise<KeyPasswordResult> {
    // Comes first because the answer decides which list of steps is shown and which way the key is
    // written.
    const canSign = await this.findSigningKey();
    this.progress$.next(
      (canSign ? WITH_SIGNING_KEY : WITHOUT_SIGNING_KEY).map((step) => ({ step, done: false })),
    );
    // Suppose a change from A to B was stored but the answer got lost. A retry with A and B finds
    // that A opens nothing, then tries B and can go on. Without doubt B is not tried, so a wrong
    // current password is reported as such.
    const storedKey = (await this.open(current)) ?? (this.isInDoubt ? await this.open(wanted) : null);
    if (!storedKey) {
      console.info(
        '[INFO] EncryptionSettings.changeKeyPassword Failed to decrypt pem using the giving encryption passphrase',
      );
      return 'wrongPassword';
    }
    // Keys that another device has made meanwhile must not be replaced by the old ones of this device.
    const localKey = await this.encryption.getPrivateEncKey();
    // The stored key serves only as proof of the password and for this comparison; what gets
    // written comes from the keys of this device. Without a local key there is nothing to write,
    // hence 'failed'.
    if (!localKey || !(await SubtleCryptoWrapper.compareRSA_PublicKeys(localKey, storedKey))) return 'failed';
    this.done(Step.CheckingEncPassword);

    if (answered(await this.security.isAccountPassword(wanted))) {
      console.error(
        "[ERROR] EncryptionSettings.changeKeyPassword Can't encrypt private key with account password.",
      );
      return 'accountPassword';
    }
    this.done(Step.ComparingEncPassword);

    // Set before the first write, because a connection that breaks afterwards leaves open whether
    // the server has stored the key.
    this.isInDoubt = true;
    if (canSign) return this.store(localKey, wanted);
    const result = await this.encryption.createSigningKeyForExistingUser(wanted, this.progress$);
    if (result === true) return 'success';
    return result.message === KeyGenerationError.Lock ? 'locked' : 'failed';
  }

  /**
   * Looks on this device first, then on the server. False leads to a new signing key, so a server
   * error must not look like a missing key: answered() throws it and ends the whole change.
   */
  private async findSigningKey(): Promise<boolean> {
    if (await this.encryption.getPrivateSigningKey()) return true;
    const stored = answered(await firstValueFrom(this.security.getPrivateKey('signing', 'jwk')));
    if (!stored?.privateKey) return false;
    const isOpen = await this.encryption.importPrivateSigningKey(stored.privateKey as PubKeyEncryptedJWK);
    // init() runs only after a successful import, and its answer decides whether the key can be
    // used for signing.
    return isOpen && this.encryption.init();
  }

  /** Tries both forms in which the server keeps the key: a change may have reached only one of them. */
  private async open(password: string): Promise<CryptoKey | null> {
    for (const format of ['jwk', 'pem'] as const) {
      const stored = answered(await firstValueFrom(this.security.getPrivateKey('encryption', format)));
      const key = stored && (await openStoredKey(stored, password));
      // The first form that opens wins. After a half-finished change one form still has the old
      // password and the other the new one, so either password finds a key.
      if (key) return key;
    }
    return null;
  }

  private async store(privateKey: CryptoKey, password: string): Promise<KeyPasswordResult> {
    const publicKey = await SubtleCryptoWrapper.RSA_OAEP_publicKeyFromPrivateKey(privateKey);
    // Everything is encrypted, signed and exported before the first upload, so an error here
    // leaves the server's copies untouched.
    const [{ pem, jwk }, { signatureHex }, publicPem, publicJwk] = await Promise.all([
      this.encryption.encryptPrivateEncKey(password),
      this.encryption.signUsersPublicKey(this.own.user().id, publicKey),
      SubtleCryptoWrapper.exportRSAKeyAsPem(publicKey),
      SubtleCryptoWrapper.exportKeyAsStrJWK(publicKey),
    ]);
    this.done(Step.EncryptingEncKey);
    const entry = { type: 'encryption', signature: signatureHex } as const;
    // The uploads run side by side. A refusal arrives as an ApiError value and not as a rejection,
    // so the other answer is still known.
    const answers = await Promise.all(
      [
        { ...entry, format: 'pem', publicKey: publicPem, privateKey: pem } as const,
        { ...entry, format: 'jwk', publicKey: publicJwk, privateKey: jwk } as const,
      ].map((form) => firstValueFrom(this.security.storeKeyPair(form))),
    );
    const refusal = answers.find((answer) => answer !== true);
    // One true and one ApiError give 'halfDone'; two ApiErrors mean that neither form was
    // accepted, and the first one names the reason, for example 'locked'.
    if (refusal instanceof ApiError) return answers.includes(true) ? 'halfDone' : failureOf(refusal);
    this.done(Step.UplodingEncKey);
    return 'success';
  }

  private done(step: Step): void {
    markDone(this.progress$, step);
  }
}

/**
 * Lets the callers work with plain values. The thrown ApiError is caught in change(), which passes
 * it to failureOf().
 */
function answered<T>(answer: T | ApiError): T {
  if (answer instanceof ApiError) throw answer;
  return answer;
}

function failureOf(error: ApiError): KeyPasswordResult {
  // Checked first, since without an answer there is no server message to tell a lock from another
  // failure.
  if (error.isUnanswered) return 'noConnection';
  return error.shortMessage === ServerErrorCode.LockActive ? 'locked' : 'failed';
}
