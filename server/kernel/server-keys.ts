import { createPrivateKey, createPublicKey, generateKeyPairSync, sign, type KeyObject } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeAside } from './store';

/** The server's own key pair: signs every answer and, as certificate authority, the users' signing keys. */
export class ServerKeys {
  readonly publicKeyPem: string;

  private constructor(private readonly privateKey: KeyObject) {
    this.publicKeyPem = createPublicKey(privateKey).export({ type: 'spki', format: 'pem' }) as string;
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
}
