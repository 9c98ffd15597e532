import { inject, Injectable } from '@angular/core';
import type { PassphraseEncryptedJWK, PubKeyEncryptedJWK } from '@base/crypto/protected-keys';
import {
  RSA_OAEP_PrivateKeyFromJWK,
  RSA_OAEP_privateKeyFromPem,
  RSA_OAEP_publicKeyFromPem,
  RSA_OAEP_publicKeyFromPrivateKey,
  compareRSA_PublicKeys,
} from '@base/crypto/key-formats';
import {
  RSA_OAEP_privateKeyFromEncryptedJWK,
  RSA_OAEP_privateKeyFromEncryptedPem,
} from '@base/crypto/protected-keys';
import type { RSAKeyModel } from '@core/models/keys/rsa-key';
import { ApiError } from '@core/request/api-error';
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
  | 'differentKey';

/** Brings the keys that the server keeps for the user to this device. Nothing is stored unless all of it fits. */
@Injectable({ providedIn: 'root' })
export class StoredKeysService {
  private readonly encryption = inject(EncryptionService);
  private readonly security = inject(SecurityService);

  /** Opens the private key with the key password. */
  async unlock(password: string): Promise<KeyOutcome> {
    const [opened, signing] = await Promise.all([
      this.open(password),
      firstValueFrom(this.security.getPrivateKey('signing', 'jwk')),
    ]);
    if (signing instanceof ApiError) return 'noAnswer';
    if (typeof opened === 'string') return opened;
    await this.adopt(opened, signing);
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
    let privateKey: CryptoKey;
    try {
      privateKey = await readKeyFile(text);
    } catch (error) {
      console.warn('[KEYS] The file holds no private key', error);
      return 'invalidFile';
    }
    return this.take(privateKey);
  }

  /** Takes a private key that came from elsewhere, if it is the one whose public half the server knows. */
  async take(privateKey: CryptoKey): Promise<KeyOutcome> {
    const publicKey = await RSA_OAEP_publicKeyFromPrivateKey(privateKey);
    const [pem, signing] = await Promise.all([
      firstValueFrom(this.security.getPrivateKey('encryption', 'pem')),
      firstValueFrom(this.security.getPrivateKey('signing', 'jwk')),
    ]);
    if (pem instanceof ApiError || signing instanceof ApiError) return 'noAnswer';
    if (!pem) return 'noKey';
    const known = await RSA_OAEP_publicKeyFromPem(pem.publicKey);
    if (!(await compareRSA_PublicKeys(known, publicKey))) return 'differentKey';
    await this.adopt(privateKey, signing);
    return 'done';
  }

  private async open(password: string): Promise<CryptoKey | KeyOutcome> {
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

  private async adopt(privateKey: CryptoKey, signing: RSAKeyModel | null): Promise<void> {
    const publicKey = await RSA_OAEP_publicKeyFromPrivateKey(privateKey);
    await Promise.all([
      this.encryption.setPublicEncKey(publicKey),
      this.encryption.setPrivateEncKey(privateKey),
      // Others may be left of a set that was replaced on another device.
      this.encryption.setPublicSigningKey(null),
      this.encryption.setPrivateSigningKey(null),
      this.encryption.setMasterEncKey(null),
    ]);
    if (!signing) return console.warn('[KEYS] The server holds no signing key for this user');
    // It opens with the private key alone. Should it not, the dashboard tries again.
    await this.encryption.importPrivateSigningKey(signing.privateKey as PubKeyEncryptedJWK);
  }
}

/** Both forms hold the same key. After an interrupted change of the password only one of them opens with the new one. */
async function decrypt(
  jwk: RSAKeyModel | null,
  pem: RSAKeyModel | null,
  password: string,
): Promise<CryptoKey> {
  try {
    return await RSA_OAEP_privateKeyFromEncryptedJWK(jwk?.privateKey as PassphraseEncryptedJWK, password);
  } catch {
    return RSA_OAEP_privateKeyFromEncryptedPem(pem?.privateKey as string, password);
  }
}

/** Whatever its name says, a file holds either JSON with the member "encryption" or a PEM text. */
async function readKeyFile(text: string): Promise<CryptoKey> {
  let content: { encryption: JsonWebKey | string };
  try {
    content = JSON.parse(text);
  } catch {
    return RSA_OAEP_privateKeyFromPem(text);
  }
  return RSA_OAEP_PrivateKeyFromJWK(content.encryption);
}
