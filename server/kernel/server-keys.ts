import {
  createCipheriv,
  createDecipheriv,
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  hkdfSync,
  randomBytes,
  sign,
  type KeyObject,
} from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeAside } from './store';

const IV_BYTES = 12;
const TAG_BYTES = 16;

/** The server's own key pair: signs every answer and, as certificate authority, the users' signing keys. */
export class ServerKeys {
  readonly publicKeyPem: string;
  private readonly sealingKey: Buffer;

  private constructor(private readonly privateKey: KeyObject) {
    this.publicKeyPem = createPublicKey(privateKey).export({ type: 'spki', format: 'pem' }) as string;
    const secret = privateKey.export({ type: 'pkcs8', format: 'der' });
    this.sealingKey = Buffer.from(hkdfSync('sha256', secret, '', 'stored secrets', 32));
  }

  /** Takes the pair from the data folder, or makes one and keeps it there. */
  static async open(folder: string | null): Promise<ServerKeys> {
    const path = folder && join(folder, 'server-key.pem');
    if (path && existsSync(path)) return new ServerKeys(createPrivateKey(readFileSync(path)));
    const { privateKey } = generateKeyPairSync('rsa', { modulusLength: 2048 });
    if (path) await writeAside(path, privateKey.export({ type: 'pkcs8', format: 'pem' }));
    return new ServerKeys(privateKey);
  }

  /** PKCS#1 v1.5 with SHA-256, in lower-case hex. */
  sign(text: string): string {
    return sign('sha256', Buffer.from(text), this.privateKey).toString('hex');
  }

  /** For a secret that the server must read again: a copy of the records alone does not give it away. */
  seal(secret: string): string {
    const iv = randomBytes(IV_BYTES);
    const cipher = createCipheriv('aes-256-gcm', this.sealingKey, iv);
    return Buffer.concat([iv, cipher.update(secret), cipher.final(), cipher.getAuthTag()]).toString('base64');
  }

  /** Undefined if it was sealed under another key, or changed since. */
  unseal(sealed: string): string | undefined {
    try {
      const bytes = Buffer.from(sealed, 'base64');
      const decipher = createDecipheriv('aes-256-gcm', this.sealingKey, bytes.subarray(0, IV_BYTES));
      decipher.setAuthTag(bytes.subarray(-TAG_BYTES));
      return Buffer.concat([
        decipher.update(bytes.subarray(IV_BYTES, -TAG_BYTES)),
        decipher.final(),
      ]).toString();
    } catch {
      return undefined;
    }
  }
}
