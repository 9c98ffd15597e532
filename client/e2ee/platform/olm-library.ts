/**
 * The only file that knows the library of the ratchets. Accounts and sessions pass as pickles; no library object
 * outlives a call, except an `InboundSession`, which its user frees.
 */
import type * as Library from '@matrix-org/olm';
import type { Json } from '@core/models/reading';
import { canonicalJson } from '../model/json-key-map';

const FOLDER = 'assets/wasm/';
/** The library copies these inputs to its stack of 64 KiB without checking their size. */
const MAX_STACK_INPUT = 16_384;
export const PRE_KEY_MESSAGE = 0;

export interface OlmMessage {
  type: number;
  body: string;
}

export interface PickledSession {
  sessionId: string;
  session: string;
}

export interface AccountKeys {
  identityKey: string;
  fingerprintKey: string;
  maxNumberOfOTKeys: number;
}

/** Public keys by key id. */
export type PublicKeys = Record<string, string>;

let olm: typeof Library;
let loading: Promise<boolean> | undefined;
export let olmLibInitialized = false;

/** Loads the library once; after a failure the next call tries again. */
export function initOlmLib(): Promise<boolean> {
  return (loading ??= load().then(
    () => (olmLibInitialized = true),
    (error: unknown) => {
      console.error('[ERROR] initOlmLib failed to load the library', error);
      loading = undefined;
      return false;
    },
  ));
}

async function load(): Promise<void> {
  // The binary is fetched here, as the library never tries a failed download again.
  const [library, response] = await Promise.all([loadScript(), fetch(`${FOLDER}olm.wasm`)]);
  if (!response.ok) throw new Error(`The library's binary was answered with ${response.status}.`);
  await library.init({ wasmBinary: await response.arrayBuffer() });
  olm = library;
}

/** As a classic script: it names modules of Node, which a bundler stumbles over, and does not run in strict mode. */
function loadScript(): Promise<typeof Library> {
  return new Promise((resolve, reject) => {
    const script = document.createElement('script');
    script.onload = () => resolve((window as Json).Olm);
    script.onerror = () => reject(new Error("The library's script could not be loaded."));
    script.src = `${FOLDER}olm.js`;
    document.head.append(script);
  });
}

/** Whether the library has refused its input, such as a pickle under another passphrase. */
export const isRefusal = (error: unknown): boolean =>
  error instanceof Error && error.message.startsWith('OLM.');

export const isUnknownIndex = (error: unknown): boolean =>
  error instanceof Error && error.message === 'OLM.UNKNOWN_MESSAGE_INDEX';

/** Checks the signature that a device has put on a key object. */
export function verifySignature(signed: Json, mxUserId: string, deviceId: string, key: string): boolean {
  try {
    const { signatures, unsigned: _unsigned, ...covered } = signed;
    const signature = signatures[mxUserId][`ed25519:${deviceId}`];
    using(new olm.Utility(), (utility) =>
      utility.ed25519_verify(small(key), small(canonicalJson(covered)), small(signature)),
    );
    return true;
  } catch {
    console.warn(
      `[WARN] MegolmEncryptionService.verifySignature no valid signature of ${mxUserId}:${deviceId}`,
    );
    return false;
  }
}

/** Pairwise ratchets and the account behind them. The passphrase stays text: the library zeroes a key given as bytes. */
export class OlmRatchets {
  constructor(private readonly passphrase: string) {}

  createAccount(): string {
    return using(new olm.Account(), (account) => {
      account.create();
      return account.pickle(this.passphrase);
    });
  }

  keysOf(pickle: string): AccountKeys {
    return this.withAccount(pickle, (account) => {
      const { curve25519, ed25519 } = JSON.parse(account.identity_keys());
      const maxNumberOfOTKeys = account.max_number_of_one_time_keys();
      return { identityKey: curve25519, fingerprintKey: ed25519, maxNumberOfOTKeys };
    });
  }

  sign(pickle: string, text: string): string {
    return this.withAccount(pickle, (account) => account.sign(text));
  }

  unpublishedOneTimeKeys(pickle: string): PublicKeys {
    return this.withAccount(pickle, (account) => JSON.parse(account.one_time_keys()).curve25519);
  }

  /** Published or not. */
  fallbackKey(pickle: string): PublicKeys {
    return this.withAccount(pickle, (account) => JSON.parse(account.fallback_key()).curve25519);
  }

  generateOneTimeKeys(pickle: string, count: number): string {
    return this.changeAccount(pickle, (account) => account.generate_one_time_keys(count));
  }

  generateFallbackKey(pickle: string): string {
    return this.changeAccount(pickle, (account) => account.generate_fallback_key());
  }

  forgetOldFallbackKey(pickle: string): string {
    return this.changeAccount(pickle, (account) => account.forget_old_fallback_key());
  }

  markKeysAsPublished(pickle: string): string {
    return this.changeAccount(pickle, (account) => account.mark_keys_as_published());
  }

  createOutboundSession(pickle: string, identityKey: string, oneTimeKey: string): PickledSession {
    return this.withAccount(pickle, (account) =>
      using(new olm.Session(), (session) => {
        session.create_outbound(account, small(identityKey), small(oneTimeKey));
        return this.pickled(session);
      }),
    );
  }

  /** Opens a pre-key message. The account that comes back lacks the one-time key that the message used. */
  createInboundSession(pickle: string, identityKey: string, body: string) {
    return this.withAccount(pickle, (account) =>
      using(new olm.Session(), (session) => {
        session.create_inbound_from(account, small(identityKey), small(body));
        account.remove_one_time_keys(session);
        const plaintext = session.decrypt(PRE_KEY_MESSAGE, body);
        return { ...this.pickled(session), plaintext, account: account.pickle(this.passphrase) };
      }),
    );
  }

  matchesInbound(pickle: string, { type, body }: OlmMessage): boolean {
    return (
      type === PRE_KEY_MESSAGE && this.withSession(pickle, (session) => session.matches_inbound(small(body)))
    );
  }

  encrypt(pickle: string, plaintext: string): PickledSession & { message: OlmMessage } {
    return this.withSession(pickle, (session) => ({
      message: session.encrypt(plaintext),
      ...this.pickled(session),
    }));
  }

  decrypt(pickle: string, { type, body }: OlmMessage): PickledSession & { plaintext: string } {
    return this.withSession(pickle, (session) => ({
      plaintext: session.decrypt(type, body),
      ...this.pickled(session),
    }));
  }

  private pickled(session: Library.Session): PickledSession {
    return { sessionId: session.session_id(), session: session.pickle(this.passphrase) };
  }

  private withSession<T>(pickle: string, work: (session: Library.Session) => T): T {
    return unpickled(new olm.Session(), this.passphrase, pickle, work);
  }

  private withAccount<T>(pickle: string, work: (account: Library.Account) => T): T {
    return unpickled(new olm.Account(), this.passphrase, pickle, work);
  }

  private changeAccount(pickle: string, change: (account: Library.Account) => void): string {
    return this.withAccount(pickle, (account) => {
      change(account);
      return account.pickle(this.passphrase);
    });
  }
}

/** The sending end of a group session. */
export class OutboundSession {
  readonly sessionId: string;
  private pickle: string;

  constructor(private readonly passphrase: string) {
    [this.sessionId, this.pickle] = using(new olm.OutboundGroupSession(), (session) => {
      session.create();
      return [session.session_id(), session.pickle(passphrase)];
    });
  }

  /** The key that opens the next message and all later ones. */
  currentKey(): { key: string; chainIndex: number } {
    return this.use((session) => ({ key: session.session_key(), chainIndex: session.message_index() }));
  }

  encrypt(plaintext: string): string {
    return this.use((session) => {
      const ciphertext = session.encrypt(plaintext);
      this.pickle = session.pickle(this.passphrase);
      return ciphertext;
    });
  }

  private use<T>(work: (session: Library.OutboundGroupSession) => T): T {
    return unpickled(new olm.OutboundGroupSession(), this.passphrase, this.pickle, work);
  }
}

/** The receiving end of a group session. Free it after use, best through `using`. */
export class InboundSession {
  private readonly session = new olm.InboundGroupSession();

  private constructor(fill: (session: Library.InboundGroupSession) => unknown) {
    try {
      fill(this.session);
    } catch (error) {
      this.free();
      throw error;
    }
  }

  static fromKey(key: string, isExported: boolean): InboundSession {
    return new InboundSession((session) =>
      isExported ? session.import_session(small(key)) : session.create(small(key)),
    );
  }

  static fromPickle(passphrase: string, pickle: string): InboundSession {
    return new InboundSession((session) => session.unpickle(passphrase, wellFormed(pickle)));
  }

  get sessionId(): string {
    return this.session.session_id();
  }

  get firstKnownIndex(): number {
    return this.session.first_known_index();
  }

  /** The index must not lie before the first known one. */
  exportAt(index: number): string {
    return this.session.export_session(index);
  }

  decrypt(ciphertext: string): { plaintext: string; index: number } {
    const { plaintext, message_index } = this.session.decrypt(ciphertext);
    return { plaintext, index: message_index };
  }

  pickle(passphrase: string): string {
    return this.session.pickle(passphrase);
  }

  free(): void {
    this.session.free();
  }
}

/** Frees the object after synchronous work, also when that fails. */
export function using<Resource extends { free(): void }, T>(
  resource: Resource,
  work: (resource: Resource) => T,
): T {
  try {
    return work(resource);
  } finally {
    resource.free();
  }
}

function unpickled<Resource extends { free(): void; unpickle(key: string, pickle: string): void }, T>(
  resource: Resource,
  passphrase: string,
  pickle: string,
  work: (resource: Resource) => T,
): T {
  return using(resource, () => {
    resource.unpickle(passphrase, wellFormed(pickle));
    return work(resource);
  });
}

/** The library reads beyond the end of a pickle that is shorter than its checksum. */
function wellFormed(pickle: string): string {
  if (/^[A-Za-z0-9+/]{32,}$/.test(pickle)) return pickle;
  throw new Error('OLM.CORRUPTED_PICKLE');
}

function small(input: string): string {
  if (typeof input === 'string' && new TextEncoder().encode(input).length <= MAX_STACK_INPUT) return input;
  throw new Error('OLM.INPUT_TOO_LARGE');
}
