import { inject, Injectable } from '@angular/core';
import {
  openSealedJWK,
  type PassphraseEncryptedJWK,
  type PubKeyEncryptedJWK,
  RSA_OAEP_privateKeyFromEncryptedPem,
  type SealedPrivateKey,
} from '@base/crypto/protected-keys';
import { userKeyFingerprint } from '@base/crypto/user-keys';
import {
  exportKeyAsStrJWK,
  RSA_OAEP_PrivateKeyFromJWK,
  RSA_OAEP_privateKeyFromPem,
  RSA_OAEP_publicKeyFromPem,
  RSA_OAEP_publicKeyFromPrivateKey,
  compareRSA_PublicKeys,
} from '@base/crypto/key-formats';
import type { RSAKeyModel } from '@core/models/keys/rsa-key';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { EncryptionService } from './encryption.service';
import { SecurityService } from './security.service';
import { firstValueFrom } from 'rxjs';

/** How an attempt to bring the user's keys to this device ended. */
export type KeyOutcome =
  | 'done'
  /** The server says that it holds no keys. */
  | 'noKey'
  /** The server could not be asked, so nothing is known. */
  | 'noAnswer'
  | 'wrongPassword'
  | 'invalidFile'
  | 'differentKey'
  /** The server's signing key for the user is not theirs, as far as anybody can tell. */
  | 'foreignSigningKey';

/** Brings the keys that the server keeps for the user to this device. Nothing is stored unless all of it fits. */
@Injectable({ providedIn: 'root' })
export class StoredKeysService {
  private readonly encryption = inject(EncryptionService);
  private readonly security = inject(SecurityService);
  private readonly session = inject(TolvarinService);

  /** Opens the private key with the key password. */
  async unlock(password: string): Promise<KeyOutcome> {
    const [opened, signing] = await Promise.all([
      this.open(password),
      firstValueFrom(this.security.getPrivateKey('signing', 'jwk')),
    ]);
    if (signing instanceof ApiError) return 'noAnswer';
    if (typeof opened === 'string') return opened;
    if (!(await this.adopt(opened, signing))) return 'foreignSigningKey';
    if (signing && opened.isOldSeal) void this.renewSeal(password);
    // A user without signing key gets one next; they need not type the password again for it.
    this.encryption.tempEncPass = password;
    return 'done';
  }

  /** Whether this is the key password. Changes nothing. */
  async test(password: string): Promise<KeyOutcome> {
    const opened = await this.open(password);
    return typeof opened === 'string' ? opened : 'done';
  }

  /** Takes the private key from a file that the user exported earlier. */
  async importFile(text: string): Promise<KeyOutcome> {
    let keys: SealedPrivateKey;
    try {
      keys = await readKeyFile(text);
    } catch (error) {
      console.warn('[KEYS] The file holds no private key', error);
      return 'invalidFile';
    }
    return this.take(keys);
  }

  /** Takes a private key that came from elsewhere, if it is the one whose public half the server knows. */
  async take(keys: SealedPrivateKey): Promise<KeyOutcome> {
    const publicKey = await RSA_OAEP_publicKeyFromPrivateKey(keys.key);
    const [pem, signing] = await Promise.all([
      firstValueFrom(this.security.getPrivateKey('encryption', 'pem')),
      firstValueFrom(this.security.getPrivateKey('signing', 'jwk')),
    ]);
    if (pem instanceof ApiError || signing instanceof ApiError) return 'noAnswer';
    if (!pem) return 'noKey';
    const known = await RSA_OAEP_publicKeyFromPem(pem.publicKey);
    if (!(await compareRSA_PublicKeys(known, publicKey))) return 'differentKey';
    return (await this.adopt(keys, signing)) ? 'done' : 'foreignSigningKey';
  }

  private async open(password: string): Promise<OpenedKey | KeyOutcome> {
    const [jwk, pem] = await Promise.all([
      firstValueFrom(this.security.getPrivateKey('encryption', 'jwk')),
      firstValueFrom(this.security.getPrivateKey('encryption', 'pem')),
    ]);
    if (jwk instanceof ApiError || pem instanceof ApiError) return 'noAnswer';
    if (!jwk && !pem) return 'noKey';
    try {
      return await decrypt(jwk, pem, password);
    } catch (error) {
      console.warn('[KEYS] The stored private key does not open', error);
      return 'wrongPassword';
    }
  }

  private adopt(keys: SealedPrivateKey, signing: RSAKeyModel | null): Promise<boolean> {
    if (!signing) console.warn('[KEYS] The server holds no signing key for this user');
    return this.encryption.takePrivateKey(keys, (signing?.privateKey ?? null) as PubKeyEncryptedJWK | null);
  }

  /** The user has agreed to the signing key. Noted under the password, it need not be asked for again. */
  private async renewSeal(password: string): Promise<void> {
    try {
      const publicKey = (await this.encryption.getPublicEncKey())!;
      const [{ jwk }, { signatureHex }, publicJwk] = await Promise.all([
        this.encryption.encryptPrivateEncKey(password),
        this.encryption.signUsersPublicKey(this.session.userInfo!.id, publicKey),
        exportKeyAsStrJWK(publicKey),
      ]);
      const storing$ = this.security.storeKeyPair({
        type: 'encryption',
        format: 'jwk',
        publicKey: publicJwk,
        privateKey: jwk,
        signature: signatureHex,
      });
      const stored = await firstValueFrom(storing$);
      if (stored !== true) throw stored;
    } catch (error) {
      console.warn('[KEYS] The signing key could not be noted with the private key', error);
    }
  }
}

/** `isOldSeal`: it opened in the form that can name the signing key, and does not. */
type OpenedKey = SealedPrivateKey & { isOldSeal: boolean };

/**
 * Both forms hold the same key. After an interrupted change of the password only one of them opens with the new one.
 * The PEM never names the signing key.
 */
async function decrypt(
  jwk: RSAKeyModel | null,
  pem: RSAKeyModel | null,
  password: string,
): Promise<OpenedKey> {
  try {
    const keys = await openSealedJWK(jwk?.privateKey as PassphraseEncryptedJWK, password);
    return { ...keys, isOldSeal: !keys.signingFingerprint };
  } catch {
    const key = await RSA_OAEP_privateKeyFromEncryptedPem(pem?.privateKey as string, password);
    return { key, signingFingerprint: null, isOldSeal: false };
  }
}

/** Whatever its name says, a file holds either JSON with the member "encryption" or a PEM text. */
async function readKeyFile(text: string): Promise<SealedPrivateKey> {
  let content: { encryption: JsonWebKey | string; signing?: JsonWebKey | string | null };
  try {
    content = JSON.parse(text);
  } catch {
    return { key: await RSA_OAEP_privateKeyFromPem(text), signingFingerprint: null };
  }
  return readPrivateKeys(content.encryption, content.signing);
}

/** The private keys as one device hands them to another. */
export async function readPrivateKeys(
  encryption: JsonWebKey | string,
  signing?: JsonWebKey | string | null,
): Promise<SealedPrivateKey> {
  const signingJwk = typeof signing === 'string' ? (JSON.parse(signing) as JsonWebKey) : signing;
  return {
    key: await RSA_OAEP_PrivateKeyFromJWK(encryption),
    signingFingerprint: signingJwk?.n ? await userKeyFingerprint(signingJwk) : null,
  };
}
