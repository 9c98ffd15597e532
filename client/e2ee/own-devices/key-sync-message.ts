import { decryptTextAES_CBC, encryptTextAES_CBC, getAESKeySignature } from '@base/crypto/aes';
import { DataEncoding } from '@base/crypto/enums';
import { type Json, text } from '@core/models/reading';

const TYPES = ['user-private-key', 'megolm-key'] as const;

/** What a key-sync message holds. The keys are JWK texts. */
export class KeySyncMessageKeyObject {
  constructor(
    readonly enc_key: string,
    readonly signing_key?: string,
    readonly type: (typeof TYPES)[number] = 'user-private-key',
  ) {}
}

/** The user's private keys on their way to a new device. Names and order of the members are those on the wire. */
export class KeySyncMessageObject {
  device_id: string;
  cipher = 'AES-256-CBC';
  iv = '';
  data = '';
  /** Names the key that opens the message. */
  enc_key_sig = '';

  constructor(receiver = '') {
    this.device_id = receiver;
  }

  async encrypt(keys: KeySyncMessageKeyObject, key: CryptoKey): Promise<this> {
    const { ciphertext, iv } = await encryptTextAES_CBC(
      JSON.stringify(keys),
      key,
      null,
      DataEncoding.BASE64URL,
    );
    this.iv = iv;
    this.data = ciphertext;
    this.enc_key_sig = await getAESKeySignature(key);
    return this;
  }

  async decrypt(key: CryptoKey): Promise<KeySyncMessageKeyObject> {
    const { BASE64URL } = DataEncoding;
    const plain = await decryptTextAES_CBC(key, this.data, this.iv, BASE64URL, BASE64URL);
    let content: KeySyncMessageKeyObject;
    try {
      content = JSON.parse(plain);
    } catch {
      // The parser's own error quotes the text, and would carry key material into the log.
      throw new Error("[ERROR] Can't deserialize KeySyncMessageObject, it holds no JSON");
    }
    const { enc_key, signing_key, type } = content;
    if (!TYPES.includes(type))
      throw new Error(`[ERROR] Can't deserialize KeySyncMessageObject, unknown Object type "${type}"`);
    if (!enc_key) {
      throw new Error(
        `[ERROR] AuthSocketService.tryToDecrypt KeySyncMessageKeyObject is missing fields. type: ${type} / enc_key: false / signing_key: ${!!signing_key}`,
      );
    }
    return new KeySyncMessageKeyObject(enc_key, signing_key, type);
  }

  deserialize(json: Json): this {
    for (const name of ['device_id', 'cipher', 'iv', 'data', 'enc_key_sig'] as const)
      this[name] = text(json?.[name]);
    return this;
  }
}
