/*
 * Plays the server's side of the key API in memory, for as many users as a test needs. A device
 * gets its transport from transportOf, which fixes the user; a posted form is parsed, handed to
 * the private answer method and its result wrapped in the JSON text that the client expects. Reads
 * return early, while changes are noted in `writes` before they are carried out. The public fields
 * let a test prepare state, inspect it and make chosen calls fail. Signing keys can be stored only
 * after start has made the server's own key pair.
 */
import type { HttpClient } from '@angular/common/http';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import { signUserKey, userKeyFingerprint } from '@base/crypto/user-keys';
import { type Observable, defer } from 'rxjs';

type Form = Record<string, string>;
type KeyRecord = Form & { public_key_ca_signature?: string };

/** The server's key paths in memory, with failures on request. */
export class KeyServer {
  /**
   * Keyed by user, type and format, as in '7 signing jwk', so storing the same kind of key again
   * replaces the earlier record.
   */
  readonly keys = new Map<string, KeyRecord>();
  readonly masterKeys = new Map<number, Form>();
  readonly handedOver: Form[] = [];
  readonly verifiedKeys: Form[] = [];
  /** Channels whose key somebody lacks. */
  missingKeys: object[] = [];
  /** Every call that changed something, by path. */
  readonly writes: string[] = [];
  /** Paths that fail, each with the number of the call that does. */
  readonly failing = new Map<string, number>();
  /** A failing call does its work first; only its answer never arrives. */
  losesAnswers = false;
  /**
   * Set by a test to refuse the lock for making keys. Asking for the lock does not change it.
   */
  locked = false;
  /**
   * Empty until start has run.
   */
  publicKeyPem = '';
  private signingKey!: CryptoKey;

  async start(): Promise<this> {
    const algorithm = { name: 'RSASSA-PKCS1-v1_5', hash: 'SHA-256', modulusLength: 2048 };
    const publicExponent = new Uint8Array([1, 0, 1]);
    const pair = await crypto.subtle.generateKey({ ...algorithm, publicExponent }, true, ['sign', 'verify']);
    this.signingKey = pair.privateKey;
    this.publicKeyPem = await SubtleCryptoWrapper.exportRSAKeyAsPem(pair.publicKey);
    return this;
  }

  transportOf(userId: number): Pick<HttpClient, 'post'> {
    // Deferred, so the work is done on subscription and once more for a second subscriber; a call
    // that nobody subscribes to never reaches the server.
    const post = (url: string, body: string): Observable<string> =>
      defer(async () => {
        const path = new URL(url).pathname.replace('/security/', '');
        const turn = this.failing.get(path);
        // Counts down to the failing call. With 2 the first call finds 2, leaves 1 and passes; the
        // second finds 1 and fails; the third finds 0 and passes again, as do later ones.
        if (turn !== undefined) this.failing.set(path, turn - 1);
        if (turn === 1 && !this.losesAnswers) throw new Error('connection lost');
        const payload = await this.answer(path, userId, Object.fromEntries(new URLSearchParams(body)));
        // The change has been made and noted by now, so a client that tries again meets the state
        // its first attempt left.
        if (turn === 1) throw new Error('answer lost');
        return JSON.stringify({ status: { value: 'OK' }, payload });
      });
    return { post } as Pick<HttpClient, 'post'>;
  }

  record(userId: number, type: 'encryption' | 'signing', format: 'pem' | 'jwk'): KeyRecord | undefined {
    return this.keys.get(`${userId} ${type} ${format}`);
  }

  private async answer(path: string, userId: number, form: Form): Promise<unknown> {
    const { type, format } = form as { type: 'encryption' | 'signing'; format: 'pem' | 'jwk' };
    switch (path) {
      case 'lock_key_generation':
        return { lock_created: !this.locked };
      case 'get_private_key':
        return { keys: this.record(userId, type, format) ?? null };
      case 'get_master_encryption_key':
        return { master_encryption_key: this.masterKeys.get(userId) ?? null };
      case 'get_verified_keys':
        return { fingerprints: this.verifiedKeys };
      case 'get_missing_keys':
        return { content: { channels: this.missingKeys } };
      case 'get_public_keys':
        return { public_keys: this.publicKeys(JSON.parse(form['user_ids']) as number[], form['type']) };
    }
    // The cases above have returned, so reads and the lock never get here. A path that no branch
    // below knows is still noted and answered with success.
    this.writes.push(path);
    if (path === 'reset_encryption') {
      // The space ends the user's number: without it a reset for user 1 would also delete '12
      // signing jwk'. A Map allows deleting while its keys are being walked.
      for (const key of this.keys.keys()) if (key.startsWith(`${userId} `)) this.keys.delete(key);
      this.masterKeys.delete(userId);
    } else if (path === 'store_key_pair') {
      // The owner comes from the transport and overrides a user_id in the form.
      const record: KeyRecord = { ...form, user_id: String(userId) };
      if (type === 'signing') {
        // A signing key has to arrive as JWK text; with a PEM the parse throws and nothing is
        // stored. The server signs user and fingerprint together, so that the signature does not
        // fit another user's key.
        const fingerprint = await userKeyFingerprint(JSON.parse(form['public_key']) as JsonWebKey);
        record.public_key_ca_signature = await signUserKey(userId, fingerprint, this.signingKey);
      } else record['public_key_signature'] = form['signature'];
      this.keys.set(`${userId} ${type} ${format}`, record);
    } else if (path === 'store_master_encryption_key') this.masterKeys.set(userId, form);
    else if (path === 'set_missing_key') this.handedOver.push(form);
    else if (path === 'store_verified_key') {
      // The signature comes in as `signature` but is read back as `key_signature`, the name under
      // which getVerifiedKeys looks for it.
      this.verifiedKeys.push({ ...form, key_signature: form['signature'] });
    }
    return { success: true };
  }

  private publicKeys(userIds: number[], type: string): KeyRecord[] {
    // User ids are kept as text and have to become numbers to match the list. With 'all' one user
    // may yield several records, one for each stored type and format.
    return [...this.keys.values()].filter(
      (key) => userIds.includes(Number(key['user_id'])) && (type === 'all' || key['type'] === type),
    );
  }
}
