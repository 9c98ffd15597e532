/*
 * Turns the server's record of a key pair into a model whose private key has one of three shapes
 * or is null. `deserialize` sets type and format first, because `readPrivateKey` picks the shape
 * by the two together. A record without a private key gives no model at all, whereas an incomplete
 * private key gives a model with `privateKey` null.
 */
import type { KeyPairJson } from '@base/protocol/keys';
import { KeyFormat, RSAKeyType } from '@base/protocol/states';
import type { PassphraseEncryptedJWK, PubKeyEncryptedJWK } from '@base/crypto/protected-keys';
import { integerOr, text, time, type Json, type Loose } from '../reading';
export { KeyFormat, RSAKeyType } from '@base/protocol/states';

/** One of the signed-in user's key pairs, as the server keeps it. */
export class RSAKeyModel {
  created = new Date(NaN);
  type!: RSAKeyType;
  format!: KeyFormat;
  publicKey = '';
  /** protected by the user's passphrase; a signing key by the user's encryption key */
  privateKey: string | PassphraseEncryptedJWK | PubKeyEncryptedJWK | null = null;

  deserialize(json: Loose<KeyPairJson>): this | null {
    if (!json?.private_key) return null;
    this.created = time(json.time);
    this.type = json.type;
    this.format = json.format;
    this.publicKey = text(json.public_key);
    // Text that is not JSON is logged and leaves `privateKey` as it was, so callers must expect a
    // model without a private key.
    try {
      this.privateKey = this.readPrivateKey(JSON.parse(json.private_key));
    } catch (error) {
      const kind = `type: ${json.type} format: ${json.format}`;
      console.error(`[ERROR] RSAKeyModel.deserialize an error occured during deserialization ${kind}`, error);
    }
    return this;
  }

  private readPrivateKey(sent: Json): RSAKeyModel['privateKey'] {
    const kind = `${this.type} ${this.format}`;
    if (kind === 'encryption pem') return typeof sent?.private === 'string' ? sent.private : null;

    const { ciphertext, iv, encryption_func, encryptedKEK, key_derivation_properties } = sent ?? {};
    if (!ciphertext || !iv || !encryption_func) return null;
    if (kind === 'signing jwk')
      return encryptedKEK ? { ciphertext, iv, encryptedKEK, encryption_func } : null;

    const { iterations, prf, salt } = key_derivation_properties ?? {};
    // This also turns away a signing key in PEM format. Zero iterations count as missing, and a
    // sent '650000' goes on as the number 650000.
    if (kind !== 'encryption jwk' || !iterations || !prf || !salt) return null;
    const derivation = { iterations: integerOr(iterations, 0), prf, salt };
    return { ciphertext, iv, encryption_func, key_derivation_properties: derivation };
  }
}
