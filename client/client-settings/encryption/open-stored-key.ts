import type { PassphraseEncryptedJWK } from '@base/crypto/protected-keys';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import type { RSAKeyModel } from '@core/models/keys/rsa-key';

/** Decrypts the private key that the server keeps, in either of its forms. Null for a wrong password. */
export async function openStoredKey(
  { privateKey }: RSAKeyModel,
  password: string,
): Promise<CryptoKey | null> {
  try {
    return await (typeof privateKey === 'string'
      ? SubtleCryptoWrapper.RSA_OAEP_privateKeyFromEncryptedPem(privateKey, password)
      : SubtleCryptoWrapper.RSA_OAEP_privateKeyFromEncryptedJWK(
          privateKey as PassphraseEncryptedJWK,
          password,
        ));
  } catch {
    return null;
  }
}
